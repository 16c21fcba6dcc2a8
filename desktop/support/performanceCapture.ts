/*
 * Builds a function that asks for a path, traces the browser for a fixed time and writes a JSON
 * file with diagnostics next to the trace. The steps run strictly in turn, and the diagnostics are
 * read once the trace has stopped. A flag in the closure spans the whole run, so a call made
 * meanwhile gets 'busy' at once. Errors reach the caller after the flag is cleared.
 */
import { writeFile } from 'node:fs/promises';
import type { ContentTracing, Dialogs } from '#shell';

const TRACING = {
  recordingMode: 'record-until-full',
  bufferSizeKb: 16_384,
  categories: ['toplevel', 'blink', 'cc', 'gpu', 'viz', 'devtools.timeline'],
} as const;
const RECORDING_MS = 10_000;

/** Whoever is asked where the trace shall go reads first what is in it. */
export const PERFORMANCE_SAVE_DIALOG: Parameters<Dialogs['showSaveDialog']>[1] = {
  title: 'Record 10 seconds of performance diagnostics',
  message:
    'The trace stays on your computer and may contain local paths and URLs. Reproduce the slowdown after choosing Save.',
  defaultName: 'tessel-performance.pftrace',
  filters: [{ name: 'Perfetto trace', extensions: ['pftrace'] }],
};

type PerformanceCaptureResult =
  { readonly status: 'busy' | 'cancelled' } | { readonly status: 'saved'; readonly path: string };

interface PerformanceCaptureOptions {
  readonly tracing: ContentTracing;
  /**
   * Null or an empty path cancels the capture before tracing starts.
   */
  selectPath(): Promise<string | null>;
  getDiagnostics?(): Promise<unknown>;
  writeDiagnostics?(path: string, text: string): Promise<void>;
  wait?(durationMs: number): Promise<void>;
}

/** Records ten seconds of what the browser does, with the diagnostics of that moment beside it. One at a time. */
export function createPerformanceCapture({
  tracing,
  selectPath,
  getDiagnostics = async () => null,
  writeDiagnostics = writeFile,
  wait = (durationMs) => new Promise((resolve) => setTimeout(resolve, durationMs)),
}: PerformanceCaptureOptions): () => Promise<PerformanceCaptureResult> {
  let isRunning = false;

  async function capture(): Promise<PerformanceCaptureResult> {
    const path = await selectPath();
    if (!path) return { status: 'cancelled' };
    const startedAt = new Date().toISOString();
    await tracing.start(TRACING);
    // A started trace is stopped even if the wait throws; otherwise it would outlive the capture.
    try {
      await wait(RECORDING_MS);
    } finally {
      await tracing.stop(path);
    }
    const endedAt = new Date().toISOString();
    const diagnostics = await getDiagnostics();
    await writeDiagnostics(
      `${path}.diagnostics.json`,
      JSON.stringify({ startedAt, endedAt, diagnostics }, null, 2),
    );
    return { status: 'saved', path };
  }

  return async () => {
    if (isRunning) return { status: 'busy' };
    // Set before the first await, so two calls in a row can't both pass the check, not even while
    // the dialog is open.
    isRunning = true;
    try {
      // Without this await the finally block would clear the flag while the recording still runs.
      return await capture();
    } finally {
      isRunning = false;
    }
  };
}
