import type { ChangeEvent } from 'react';
import type { AudioRuntimeCore } from './audioRuntimeCore';
import type { ComingFileTracker } from './comingFile';
import {
  addRecentUpload,
  buildLocalFileEntry,
  EMPTY_LOCAL_FILE_QUEUE,
  type LocalFileEntry,
} from './localFiles';
import type { Scrubbing } from './scrubbing';

/** Up to here "previous" means the file before, from here on the start of this one. */
const RESTART_PREVIOUS_THRESHOLD_SECONDS = 0.05;

/** The files that people opened: they queue, and play one after another. */
export function createFilePlaylist({
  core,
  scrubbing,
  comingFile,
  leaveLiveInput,
}: {
  readonly core: AudioRuntimeCore;
  readonly scrubbing: Scrubbing;
  readonly comingFile: ComingFileTracker;
  readonly leaveLiveInput: (options?: { readonly recordUndo: boolean }) => void;
}) {
  const { session } = core;
  let fileLoads = 0;
  /** The load that is under way. */
  let pendingLoad: number | null = null;
  /** The load with which the queue goes on by itself; it counts only while no other one follows it. */
  let advancingLoad: number | null = null;
  const isAdvancing = () => advancingLoad !== null && advancingLoad === fileLoads;

  /** The page can read these files: the one that is loaded, and the one that comes next. */
  const addresses = new Map<File, string>();

  function openAddress(file: File): string {
    const address = addresses.get(file) ?? URL.createObjectURL(file);
    addresses.set(file, address);
    return address;
  }

  function closeAddresses(kept: readonly (File | undefined)[]): void {
    for (const [file, address] of addresses) {
      if (kept.includes(file)) continue;
      URL.revokeObjectURL(address);
      addresses.delete(file);
    }
  }

  async function load(file: File): Promise<'loaded' | 'overtaken' | 'unplayable'> {
    const number = ++fileLoads;
    const generation = core.readLoadGeneration();
    const isOvertaken = () => number !== fileLoads || generation !== core.readLoadGeneration();
    const address = openAddress(file);
    const { isAudioLoaded, isLiveInputActive } = session.getStatus();
    pendingLoad = number;
    try {
      // What is heard or rests goes on until it is sure that the next file can be played.
      if (isAudioLoaded || isLiveInputActive) await session.prepareAudio(address);
      if (isOvertaken()) return 'overtaken';
      // One that runs, one that is still starting, and what is said of one that has failed.
      leaveLiveInput({ recordUndo: false });
      core.update({ fileName: file.name });
      if (!(await session.loadAudio(address)) || isOvertaken()) return 'overtaken';
    } catch {
      if (isOvertaken()) return 'overtaken';
      core.tellUnplayable(file.name);
      core.refresh();
      return 'unplayable';
    } finally {
      if (pendingLoad === number) pendingLoad = null;
    }
    const entry = buildLocalFileEntry(file);
    closeAddresses([file]);
    core.update({
      recentUploads: addRecentUpload(core.read().recentUploads, entry),
      currentLoadedLocalFile: entry,
      showDeviceMenu: false,
    });
    core.refresh();
    return 'loaded';
  }

  /** So that nothing but a moment lies between two files of the queue. */
  function prepareNext(): void {
    const { queue, currentLoadedLocalFile } = core.read();
    const next = queue.entries[queue.activeIndex + 1]?.file;
    closeAddresses([currentLoadedLocalFile?.file, next]);
    if (next) session.prepareAudio(openAddress(next)).catch(() => {});
  }

  /** Loads an entry, or the nearest one behind it that can be played; on the way back, the nearest before it. */
  const loadQueued = (index: number, { autoPlay = false, step = 1 } = {}): Promise<boolean> =>
    comingFile.follow(autoPlay, (file) => bringQueued(index, step, file));

  async function bringQueued(
    index: number,
    step: number,
    coming: { readonly isToPlay: boolean },
  ): Promise<boolean> {
    for (let at = index; ; at += step) {
      const { queue, currentLoadedLocalFile } = core.read();
      const entry = queue.entries[at];
      if (!entry) {
        // What was loaded before is still there.
        const activeIndex = queue.entries.findLastIndex(({ file }) => file === currentLoadedLocalFile?.file);
        if (at !== index) core.update({ queue: { ...queue, activeIndex } });
        return false;
      }
      core.supersedeLoads();
      core.update({ queue: { ...core.read().queue, activeIndex: at } });
      const outcome = await load(entry.file);
      if (outcome === 'unplayable') continue;
      if (outcome !== 'loaded') return false;
      const { entries, activeIndex } = core.read().queue;
      if (activeIndex !== at || entries[at]?.file !== entry.file) return false;
      if (coming.isToPlay) {
        const number = fileLoads;
        await core.startPlayback();
        core.refresh();
        // A file that was chosen meanwhile still needs its address, and brings its own successor.
        if (number === fileLoads) prepareNext();
      }
      return true;
    }
  }

  function enqueue(entries: readonly LocalFileEntry[]): number {
    const { queue, recentUploads } = core.read();
    core.update({
      queue: { ...queue, entries: [...queue.entries, ...entries] },
      recentUploads: entries.reduce(addRecentUpload, recentUploads),
    });
    return queue.entries.length;
  }

  function beginChoice(): void {
    core.supersedeLoads();
    scrubbing.end();
    core.update({ showDeviceMenu: false });
  }

  async function openAudioFiles(files: Iterable<File | null | undefined>): Promise<boolean> {
    // What couldn't be played of an earlier choice is old news.
    core.update({ unplayableFiles: [] });
    const entries = [...files].filter((file) => file != null).map(buildLocalFileEntry);
    if (entries.length === 0) return false;
    beginChoice();
    const first = enqueue(entries);
    leaveLiveInput();
    return loadQueued(first, { autoPlay: true });
  }

  async function handleFileChange({ target }: ChangeEvent<HTMLInputElement>): Promise<boolean> {
    const files = [...(target.files ?? [])];
    // So that choosing the same file again is a change again.
    target.value = '';
    return openAudioFiles(files);
  }

  async function handleRecentUploadSelect(id: string): Promise<boolean> {
    const entry = core.read().recentUploads.find((upload) => upload.id === id);
    if (!entry) return false;
    beginChoice();
    if (session.getStatus().sourceSession.kind === 'live') {
      enqueue([entry]);
      return true;
    }
    core.update({ queue: { entries: [entry], activeIndex: -1 } });
    return loadQueued(0, { autoPlay: true });
  }

  async function playLocalFileAtQueueIndex(index: number): Promise<boolean> {
    const { queue, currentLoadedLocalFile } = core.read();
    const entry = queue.entries[index];
    const { isLiveInputActive, isAudioLoaded } = session.getStatus();
    if (isLiveInputActive || !entry) return false;
    const isLoaded = isAudioLoaded && currentLoadedLocalFile?.file === entry.file;
    if (index !== queue.activeIndex || !isLoaded) return loadQueued(index, { autoPlay: true });
    await core.startPlayback();
    core.update({ fileName: entry.name });
    core.refresh();
    return true;
  }

  async function playNextLocalFile(): Promise<boolean> {
    const { entries, activeIndex } = core.read().queue;
    if (isAdvancing() || !entries[activeIndex + 1]) return false;
    const loading = loadQueued(activeIndex + 1, { autoPlay: true });
    const number = fileLoads;
    advancingLoad = number;
    try {
      return await loading;
    } finally {
      if (advancingLoad === number) advancingLoad = null;
    }
  }

  async function restartOrLoadPreviousLocalFile(): Promise<boolean> {
    const { sourceSession, isAudioLoaded } = session.getStatus();
    if (sourceSession.kind !== 'file') return false;
    const { entries, activeIndex } = core.read().queue;
    const position = session.getTransportState().currentTimeSeconds;
    if (position <= RESTART_PREVIOUS_THRESHOLD_SECONDS && entries[activeIndex - 1]) {
      scrubbing.end();
      return loadQueued(activeIndex - 1, { step: -1 });
    }
    if (!isAudioLoaded) return false;
    scrubbing.end();
    session.stopAudio();
    core.refresh();
    return true;
  }

  /** Plays and stops only files: a live input has its own switches. */
  async function control(action: () => unknown): Promise<void> {
    const { sourceSession, isAudioLoaded } = session.getStatus();
    if (sourceSession.kind === 'live' || !isAudioLoaded) return;
    scrubbing.end();
    try {
      await action();
    } catch {
      core.tellUnplayable();
    }
    core.refresh();
  }

  async function handlePlayPause(): Promise<void> {
    if (!comingFile.isComing()) return control(session.playPauseAudio);
    const isToPlay = !(core.read().isPlayExpected || session.getStatus().isPlaying);
    comingFile.decide(isToPlay);
    return control(isToPlay ? session.playAudio : session.pauseAudio);
  }

  function handleEnded(): void {
    // Its drive may have been pulled out.
    if (session.getStatus().lastPlaybackEndReason === 'premature') core.tellUnplayable();
    // The file that is on its way plays next.
    if (pendingLoad !== null && pendingLoad === fileLoads) return void core.refresh();
    const { queue, isLocalFileQueueAutoplayEnabled } = core.read();
    if (isLocalFileQueueAutoplayEnabled && queue.entries[queue.activeIndex + 1]) void playNextLocalFile();
    else core.refresh();
  }

  core.subscribe(({ isPlaying, fileName, unplayableFiles }, previous) => {
    // It can be read again.
    if (isPlaying && !previous.isPlaying && unplayableFiles.includes(fileName))
      core.update({ unplayableFiles: unplayableFiles.filter((name) => name !== fileName) });
  });

  return {
    /** False when the file can't be played, or another one was chosen meanwhile. */
    loadFile: async (file: File) => (await load(file)) === 'loaded',
    /** Decodes a file that may be loaded soon. */
    prepareFile: (file: File) => session.prepareAudio(openAddress(file)),
    /** What is loaded stays, whatever is still on its way. */
    dropLoads: () => void (fileLoads += 1),
    loadQueued,
    handleEnded,
    /** What plays next doesn't come from the queue. */
    clearQueue: () => core.update({ queue: EMPTY_LOCAL_FILE_QUEUE }),
    actions: {
      openAudioFiles,
      handleFileChange,
      handleRecentUploadSelect,
      handlePlayPause,
      handleStop() {
        // What is still on its way isn't to be heard either.
        core.supersedeLoads();
        comingFile.forget();
        return control(session.stopAudio);
      },
      playLocalFileAtQueueIndex,
      playNextLocalFile,
      restartOrLoadPreviousLocalFile,
      dismissUnplayableFiles: () => core.update({ unplayableFiles: [] }),
      toggleLocalFileQueueAutoplay() {
        const { isLocalFileQueueAutoplayEnabled } = core.read();
        core.update({ isLocalFileQueueAutoplayEnabled: !isLocalFileQueueAutoplayEnabled });
      },
    },
  };
}

export type FilePlaylist = ReturnType<typeof createFilePlaylist>;
