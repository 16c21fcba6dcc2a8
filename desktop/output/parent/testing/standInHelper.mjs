// A helper with nothing in it: it speaks the protocol over either kind of line, accepts what it is told, and does as
// tests bid it through debug commands. `STAND_IN_VERSION` makes it speak another version. The file that `STAND_IN_HANGS`
// names is taken away by the one helper that never says anything.
import { rmSync } from 'node:fs';
import { createInterface } from 'node:readline';

const PREFIX = '@@tessel-output-helper@@';
const version = Number(process.env.STAND_IN_VERSION ?? 2);
const heard = [];
let safetyRevision = 0;

try {
  rmSync(process.env.STAND_IN_HANGS ?? '');
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0);
} catch {
  // This one may speak.
}

const say = (message) =>
  process.send ? process.send(message) : process.stdout.write(`${PREFIX}${JSON.stringify(message)}\n`);

const DEBUG_COMMANDS = {
  'get-heard': () => heard,
  'get-pid': () => process.pid,
  'get-nothing': () => new Promise(() => {}),
  /** Says anything, as the helper would. */
  say: (message) => say(message),
  die: () => process.kill(process.pid, 'SIGKILL'),
};

function answer({ command, payload, configuration }) {
  switch (command) {
    case 'configure-output':
      setImmediate(say, {
        type: 'output-helper:status',
        status: { runtimePhase: 'configured', error: null },
      });
      return { ...configuration, state: 'accepted' };
    case 'get-status':
      return { runtimePhase: 'asked' };
    case 'run-debug-command':
      return DEBUG_COMMANDS[payload.command](payload.payload);
  }
}

async function hear(message) {
  heard.push(message);
  if (message.type === 'output-helper:update-work-safety-context') {
    const { helperGeneration, controlRevision } = message;
    const context = { helperGeneration, controlRevision, safetyRevision: ++safetyRevision };
    say({ type: 'output-helper:update-work-safety-fact', ...context, safe: true });
  }
  if (message.type !== 'output-helper:invoke') return;
  const { requestId, command } = message;
  if (command === 'shutdown') return process.exit(0);
  say({ type: 'output-helper:response', requestId, result: await answer(message) });
}

if (process.send) {
  process.on('message', hear);
  process.on('disconnect', () => process.exit(0));
} else {
  createInterface({ input: process.stdin })
    .on('line', (line) => hear(JSON.parse(line.slice(PREFIX.length))))
    .on('close', () => process.exit(0));
}
say({
  type: 'output-helper:ready',
  imageConsumerProtocolVersion: version,
  programSessionAbi: version,
  configurationProtocolVersion: version,
});
