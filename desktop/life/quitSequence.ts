import type { CancelableEvent } from '#shell';

/**
 * The one gate that every way of ending the application passes: the operator agrees first, then everything that
 * runs is taken down once, and only then the application ends.
 */
export interface QuitSequence {
  /** Answers every request to quit. */
  handleBeforeQuit(event: CancelableEvent): Promise<void>;
  /** Takes everything down, without asking. Later calls share the first one's outcome. */
  begin(): Promise<void>;
  /** From now on every quit and every close passes at once. */
  letThrough(): void;
  /** Holds everything as it is: no quit begins and nothing new starts, until the operation that this gives is called. */
  lockAdmissions(): () => void;
  /** Whether quits and closes pass at once. */
  isThrough(): boolean;
  /** Whether the application is on its way out, so that nothing new may be started. */
  isQuitting(): boolean;
  /** The reason for that, as a code; null while all may be started. */
  findRefusal(): 'update-install-in-progress' | 'output-runtime-stopping' | null;
}

interface QuitSequenceOptions {
  quit(): void;
  confirmEnd(kind: 'quit'): Promise<boolean>;
  disposeAppRuntime(): Promise<void>;
}

export function createQuitSequence({
  quit,
  confirmEnd,
  disposeAppRuntime,
}: QuitSequenceOptions): QuitSequence {
  let sequence: Promise<void> | null = null;
  let through = false;
  let isLocked = false;

  async function run() {
    try {
      await disposeAppRuntime();
    } catch (error) {
      console.error('[quit-sequence] something could not be taken down', error);
    }
    through = true;
    setImmediate(quit);
  }

  function begin() {
    sequence ??= run();
    return sequence;
  }

  function findRefusal() {
    if (isLocked) return 'update-install-in-progress';
    return through || sequence ? 'output-runtime-stopping' : null;
  }

  return {
    async handleBeforeQuit(event) {
      if (through) return;
      event.preventDefault();
      if (sequence || isLocked) return;
      if (await confirmEnd('quit')) await begin();
    },
    begin,
    letThrough() {
      through = true;
    },
    lockAdmissions() {
      isLocked = true;
      return () => {
        isLocked = false;
      };
    },
    isThrough: () => through,
    isQuitting: () => findRefusal() !== null,
    findRefusal,
  };
}
