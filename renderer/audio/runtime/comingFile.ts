import type { AudioRuntimeCore } from './audioRuntimeCore';

/** A file on its way. Until it is there, "Play" and "Pause" decide whether it is to be heard. */
interface ComingFile {
  isToPlay: boolean;
}

/** Knows the newest of the files that are on their way. */
export function createComingFile(core: AudioRuntimeCore) {
  let current: ComingFile | null = null;

  function forget(): void {
    current = null;
    core.update({ isPlayExpected: false });
  }

  return {
    isComing: () => current !== null,
    decide(isToPlay: boolean): void {
      if (current) current.isToPlay = isToPlay;
      core.update({ isPlayExpected: isToPlay });
    },
    forget,
    /** Does what brings a file, up to its first sound. */
    async follow<Outcome>(isToPlay: boolean, bring: (file: Readonly<ComingFile>) => Promise<Outcome>) {
      const file = { isToPlay };
      current = file;
      const { isPlaying, sourceSession } = core.session.getStatus();
      // One song follows another: the music goes on.
      core.update({ isPlayExpected: isToPlay && (isPlaying || sourceSession.phase === 'ended') });
      try {
        return await bring(file);
      } finally {
        if (current === file) forget();
      }
    },
  };
}

export type ComingFileTracker = ReturnType<typeof createComingFile>;
