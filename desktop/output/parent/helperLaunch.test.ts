/*
 * Checks the two pure pieces around a helper process: the arguments it is started with, and the
 * filter for what it prints. The launch cases share one table and compare the whole argument list,
 * so order counts too. The filter test feeds one made-up log through one filter, whose memory of
 * process ids carries over from call to call.
 */
import { expect, test } from 'vitest';
import { buildOutputHelperLaunchArgs } from './helperLaunchArgs';
import { createOutputHelperDevLogFilter } from './helperLogFilter';

const fakeMicrophone = (path: string) => [
  '--use-fake-device-for-media-stream',
  '--use-fake-ui-for-media-stream',
  `--use-file-for-fake-audio-capture=${path}`,
];

// Each row gives a name, the launch options, and the arguments expected before and after the mode
// switch.
test.each([
  ['a packaged Mac', { isPackaged: true, platform: 'darwin' }, ['-ApplePersistenceIgnoreState', 'YES'], []],
  ['packaged Windows', { isPackaged: true, platform: 'win32', appEntryPath: 'C:\\main.js' }, [], []],
  ['an unpackaged run', { appEntryPath: '/app/main.js' }, ['/app/main.js'], []],
  ['a test with a sound', { testAudio: '/sounds/tone.wav' }, [], fakeMicrophone('/sounds/tone.wav')],
  ['a test whose sound has no whole path', { testAudio: 'tone.wav' }, [], []],
  [
    'a Windows test',
    { testAudio: 'C:\\tone.wav', platform: 'win32', isPackaged: true },
    [],
    fakeMicrophone('C:\\tone.wav'),
  ],
])('%s starts the helper', (_, { testAudio, ...launch }: Record<string, unknown>, before, after) => {
  const env = testAudio
    ? { TESSEL_OUTPUT_TEST_API: '1', TESSEL_OUTPUT_TEST_AUDIO_FILE: String(testAudio) }
    : {};
  expect(buildOutputHelperLaunchArgs({ isPackaged: false, platform: 'linux', env, ...launch })).toEqual([
    ...before,
    '--tessel-output-helper',
    ...after,
  ]);
});

test('only the known complaint of an orphan is taken out of the log, and only on macOS', () => {
  const rendezvous = (id: number, name = 'example.Tessel.MachPortRendezvousServer.1') =>
    `[${id}:0101/120000.1:ERROR:base/apple/mach_port_rendezvous_mac.cc:159] bootstrap_look_up ${name}: Permission denied (1100)\n`;
  const sharedMemory = (id: number) =>
    `[${id}:0101/120000.2:ERROR:base/memory/shared_memory_switch.cc:289] No rendezvous client, terminating process (parent died?)\n`;
  // Only one line of 123 goes: 456 never had the first complaint, and the first match for 123 uses
  // up its id, so the second one stays.
  const text = `first\n${rendezvous(123)}${sharedMemory(456)}${sharedMemory(123)}${sharedMemory(123)}last`;

  const filter = createOutputHelperDevLogFilter({ platform: 'darwin' });
  expect(filter('stdout', text)).toBe(text);
  expect(filter('stderr', text)).toBe(`first\n${sharedMemory(456)}${sharedMemory(123)}last`);
  // A first complaint about another service name doesn't match and has to stay in the log.
  expect(filter('stderr', rendezvous(9, 'example.Tessel.Other.1'))).not.toBe('');
  expect(createOutputHelperDevLogFilter({ platform: 'linux' })('stderr', text)).toBe(text);
});
