/*
 * Publishes a recorder's controls as one global object on the given window. Calls go straight to
 * the recorder, which holds the recording; only start and stop also pass it a time. Installing
 * hands back a function that removes the object.
 */
import type { ProbeRecorderDump, RenderProbeRecorder } from './renderProbeRecorder';

/** What became of copying a recording to the clipboard. */
type CopiedProbeDump = ProbeRecorderDump &
  (
    | { readonly copied: true }
    | { readonly copied: false; readonly copyError: { readonly name: string; readonly message: string } }
  );

/** Drives the render probe from the browser's console and from the developer probe, in every build. */
interface TailDiagnostics {
  start(): ProbeRecorderDump;
  stop(): ProbeRecorderDump;
  reset(): ProbeRecorderDump;
  dump(): ProbeRecorderDump;
  copy(): Promise<CopiedProbeDump>;
}

declare global {
  // Has to be `var`: a global `let` or `const` would not become a property of the type of
  // `globalThis`.
  var __tesselTailDiagnostics: TailDiagnostics | undefined;
}

type TailWindow = Pick<typeof globalThis, '__tesselTailDiagnostics'> & {
  readonly navigator?: { readonly clipboard?: Pick<Clipboard, 'writeText'> };
};

/** Puts the interface on the page; answers how to take it off again. */
export function installTailDiagnosticsApi({
  targetWindow,
  recorder,
  getNowMs = () => globalThis.performance?.now() ?? Date.now(),
}: {
  readonly targetWindow: TailWindow | null | undefined;
  readonly recorder: RenderProbeRecorder | null | undefined;
  readonly getNowMs?: () => number;
}): () => void {
  if (!targetWindow || !recorder) return () => {};
  const api: TailDiagnostics = {
    start: () => recorder.start({ nowMs: getNowMs() }),
    stop: () => recorder.stop({ nowMs: getNowMs() }),
    reset: () => recorder.reset(),
    dump: () => recorder.dump(),
    async copy() {
      const dump = recorder.dump();
      try {
        // The `!` marks vanish at run time, so a missing clipboard throws here, inside the `try`,
        // and ends as `copied: false` instead of a rejected promise.
        await targetWindow.navigator!.clipboard!.writeText(JSON.stringify(dump, null, 2));
        return { ...dump, copied: true };
      } catch (error) {
        // Anything can be thrown, even null, which could not be destructured.
        const { name, message } = (error ?? {}) as Partial<Error>;
        const copyError = { name: name || 'Error', message: message || 'Clipboard write failed.' };
        return { ...dump, copied: false, copyError };
      }
    },
  };
  targetWindow.__tesselTailDiagnostics = api;
  return () => {
    // A later installation may have put its own object here, and that one must stay.
    if (targetWindow.__tesselTailDiagnostics === api) delete targetWindow.__tesselTailDiagnostics;
  };
}
