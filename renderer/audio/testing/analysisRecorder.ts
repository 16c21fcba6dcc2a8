/*
 * Stands in for the analysis in tests: it accepts what the session plays and keeps it for the test
 * to look at. `start` binds the consumer to the session, whose calls then open an input and move a
 * phase from idle through armed to running, while the blocks go over a message port straight to a
 * worker. What the worker got is fetched with `read`, which has to come before `dispose` ends it.
 */
import {
  type PcmInputEvent,
  type PcmLifecycleEvent,
  type PcmLoanMessage,
  type PreparedPcmInput,
  validatePcmInput,
} from '#engine';
import type { PcmAnalysisConsumer, PcmAnalysisSession } from '../pcmAnalysisConsumer';

/** Stands where the feature worker does: keeps a copy of each block, and gives its buffers back at once. */
const WORKER = `
onmessage = ({ data: pcmPort }) => {
  const blocks = [];
  const events = [];
  pcmPort.onmessage = ({ data }) => {
    if (data.type !== 'pcm') return void events.push(data);
    const channels = data.buffers.map((buffer) => new Float32Array(buffer.slice(0, data.frameCount * 4)));
    const { buffers, slot, sequence } = data;
    blocks.push({ ...data, buffers: [], channels });
    const accepted = { accepted: true, processedFrames: data.frameCount };
    pcmPort.postMessage({ type: 'recycle', slot, sequence, accepted, buffers }, buffers);
  };
  onmessage = () => postMessage({ blocks, events });
}`;

export interface AnalysedAudio {
  readonly blocks: readonly (PcmLoanMessage & { readonly channels: readonly Float32Array[] })[];
  readonly events: readonly PcmLifecycleEvent[];
}

/** An analysis that only records what it is given, in a worker of its own like the real one. */
export function createAnalysisRecorder(audioSession: PcmAnalysisSession) {
  const calls: string[] = [];
  const events: PcmInputEvent[] = [];
  const workers: Worker[] = [];
  // A prepared input is kept while this stays the same: file:2:5 and file:2:6 need one each.
  const identity = (session: { kind: string; sessionId: number; timelineRevision: number }) =>
    `${session.kind}:${session.sessionId}:${session.timelineRevision}`;
  let phase = 'idle';
  let input: PreparedPcmInput | null = null;
  let prepared: string | null = null;
  let preparation: Promise<boolean> = Promise.resolve(false);
  let startWait = Promise.resolve();
  let reportStart = () => {};
  let pauseWait = Promise.resolve();
  let reportPause = () => {};

  // Also ends both waits, since an input that is gone reports nothing more and whoever waits would
  // be stuck. The worker lives on, so its blocks can still be read.
  function release(): void {
    input?.dispose();
    input = null;
    prepared = null;
    phase = 'idle';
    reportStart();
    reportPause();
  }

  function fail(reason: string): void {
    // Fetched before the release, which takes the input away.
    const { recover } = input ?? {};
    release();
    void recover?.(reason);
  }

  const consumer: PcmAnalysisConsumer = {
    async prepare(snapshot) {
      calls.push('prepare');
      if (!snapshot) return false;
      const next = identity(snapshot.sourceSession);
      // The same source needs no new input, unless it has ended. A pause on its way is waited for,
      // because `begin` refuses while the phase is still pausing.
      if (next === prepared && snapshot.sourceSession.phase !== 'ended') {
        await preparation;
        await pauseWait;
        return input !== null;
      }
      release();
      prepared = next;
      preparation = (async () => {
        const opened = validatePcmInput(await snapshot.openInput({ signal: new AbortController().signal }));
        const worker = new Worker(URL.createObjectURL(new Blob([WORKER], { type: 'text/javascript' })));
        workers.push(worker);
        const { port1, port2 } = new MessageChannel();
        worker.postMessage(port2, [port2]);
        // Set before the input is ready, so that a release meanwhile disposes of it; the
        // comparison at the end then gives false.
        input = opened;
        await opened.prepare({
          epoch: {
            protocolVersion: 3,
            sourceGeneration: 2,
            workerGeneration: workers.length,
            timelineRevision: snapshot.sourceSession.timelineRevision,
            processingRevision: 0,
            startSample: 0,
            sampleRate: opened.format.sampleRate,
            channelCount: 2,
          },
          pcmPort: port1,
          signal: new AbortController().signal,
          onEvent(event) {
            events.push(event);
            if (event.type === 'fault') fail(event.reason ?? '');
            else phase = event.type === 'paused' ? 'paused' : 'running';
            if (event.type === 'paused') reportPause();
            if (event.type === 'started' || event.type === 'resumed') reportStart();
          },
        });
        return input === opened;
      })().catch((error) => {
        // An input that was released on its way is no failure.
        if (input && prepared === next) throw error;
        return false;
      });
      return preparation;
    },
    begin(plan) {
      calls.push('begin');
      // A second start without a pause in between is refused. After a pause the same input goes
      // on; otherwise it starts from the boundary.
      if (!input || (phase !== 'idle' && phase !== 'paused')) return false;
      const { boundary, endBoundary } = plan ?? input.planStart();
      // Ended by the started or resumed event, but also by a release, so whoever waited has to ask
      // `hasStarted` as well.
      startWait = new Promise((resolve) => {
        reportStart = resolve;
      });
      if (phase === 'paused') input.resume?.(boundary);
      else input.start(boundary);
      phase = 'armed';
      if (endBoundary) input.end?.(endBoundary);
      return true;
    },
    invalidate(reason) {
      calls.push(`invalidate ${reason}`);
      release();
    },
    waitUntilStarted: () => startWait,
    hasStarted: () => phase === 'running',
    scheduleEnd(boundary) {
      calls.push('scheduleEnd');
      input?.end?.(boundary);
    },
    end() {
      calls.push('end');
      if (phase === 'armed' || phase === 'running') input?.end?.();
    },
    pause(boundary) {
      calls.push(boundary ? 'pause at a frame' : 'pause');
      // What has not begun has no pause to report, and a wait made for it would hold up the next
      // `prepare` of the same source.
      if (phase !== 'armed' && phase !== 'running') return;
      phase = 'pausing';
      pauseWait = new Promise((resolve) => {
        reportPause = resolve;
      });
      input?.pause?.(boundary);
    },
  };

  return {
    consumer,
    /** What the session asked for, in order. */
    calls,
    events,
    start(): boolean {
      audioSession.bindPcmConsumer(consumer);
      return true;
    },
    /** What the newest worker was given. */
    async read(): Promise<AnalysedAudio> {
      // There has to be one: until a `prepare` has got as far as opening its input, this fails.
      const worker = workers.at(-1)!;
      for (;;) {
        const analysed = await new Promise<AnalysedAudio>((resolve) => {
          // After its first message, which brings the port, the worker answers each further one
          // with all it has so far.
          worker.onmessage = ({ data }) => resolve(data);
          worker.postMessage('read');
        });
        // The page may hear of an end before a busy worker has had all that came before it.
        if (events.at(-1)?.type !== 'ended' || analysed.events.at(-1)?.type === 'ended') return analysed;
      }
    },
    dispose(): void {
      release();
      for (const worker of workers) worker.terminate();
    },
  };
}
