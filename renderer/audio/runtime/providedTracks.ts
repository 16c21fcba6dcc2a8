import type { DemoAudioResult, ProbeAudioRequest, ProbeAudioResult } from './audioRuntimeContexts';
import type { AudioRuntimeCore } from './audioRuntimeCore';
import type { ComingFileTracker } from './comingFile';
import type { FilePlaylist } from './filePlaylist';
import type { Scrubbing } from './scrubbing';

const DEMO_FILE_NAME = 'tessel-demo.mp3';
/** By then the first picture stands, and nothing else happens. */
const DEMO_PREPARATION_DELAY_MS = 2000;
const PROBE_FILE_NAME = 'probe-audio.mp3';

/** Sound that nobody opened by hand: the demo track, and what a development probe wants to hear. */
export function createProvidedTracks({
  core,
  scrubbing,
  comingFile,
  playlist,
  loadDemoFile,
}: {
  readonly core: AudioRuntimeCore;
  readonly scrubbing: Scrubbing;
  readonly comingFile: ComingFileTracker;
  readonly playlist: FilePlaylist;
  readonly loadDemoFile: (() => Promise<File | null | undefined>) | null | undefined;
}) {
  const { session } = core;
  let demoSessionId: number | null = null;
  /** Shared by all who ask for the demo before anything else is chosen. */
  let demoLoad: { readonly generation: number; readonly isLoaded: Promise<boolean> } | null = null;
  /** Read once, so that it is this very file that was prepared. */
  let demoFile: Promise<File | null | undefined> | null = null;
  let preparation: ReturnType<typeof setTimeout> | undefined;

  const readFlags = () => {
    const { isAudioLoaded, isPlaying } = core.refresh();
    return { isAudioLoaded, isPlaying };
  };

  async function readDemoFile(): Promise<File | null | undefined> {
    demoFile ??= Promise.resolve(loadDemoFile?.());
    try {
      return await demoFile;
    } catch (error) {
      demoFile = null;
      throw error;
    }
  }

  async function prepareDemo(): Promise<void> {
    const isOffered = () =>
      !core.read().isIntroductionCompleted && session.getStatus().sourceSession.phase === 'empty';
    const file = isOffered() ? await readDemoFile() : null;
    if (file && isOffered()) await playlist.prepareFile(file);
  }

  async function loadDemo(isSuperseded: () => boolean): Promise<boolean> {
    const file = await readDemoFile();
    if (!file) throw new Error('Desktop demo audio bridge did not return a file.');
    if (isSuperseded() || !(await playlist.loadFile(file))) return false;
    demoSessionId = session.getStatus().sourceSession.sessionId;
    return true;
  }

  const loadDemoAudioFile = ({ autoPlay = true } = {}): Promise<DemoAudioResult> =>
    comingFile.follow(autoPlay, bringDemo);

  async function bringDemo(coming: { readonly isToPlay: boolean }): Promise<DemoAudioResult> {
    const generation = core.readLoadGeneration();
    const isSuperseded = () => generation !== core.readLoadGeneration();
    const failed = (): DemoAudioResult => {
      const cancelled = isSuperseded();
      const error = cancelled ? 'Demo audio load was superseded.' : 'Demo audio failed to load.';
      return { ok: false, cancelled, error, ...readFlags() };
    };
    scrubbing.end();
    playlist.clearQueue();
    try {
      if (coming.isToPlay) await session.resumeAudioContext();
      if (isSuperseded()) return failed();
      const { isAudioLoaded, sourceSession } = session.getStatus();
      if (isAudioLoaded && sourceSession.kind === 'file' && sourceSession.sessionId === demoSessionId) {
        playlist.dropLoads();
        core.update({ fileName: DEMO_FILE_NAME, showDeviceMenu: false });
      } else {
        if (demoLoad?.generation !== generation) {
          const isLoaded = loadDemo(isSuperseded).finally(() => {
            if (demoLoad?.isLoaded === isLoaded) demoLoad = null;
          });
          demoLoad = { generation, isLoaded };
        }
        if (!(await demoLoad.isLoaded) || isSuperseded()) return failed();
      }
    } catch (error) {
      console.error('[audio-runtime] The demo track could not be loaded.', error);
      return failed();
    }
    if (coming.isToPlay) await core.startPlayback();
    return { ok: true, fileName: DEMO_FILE_NAME, ...readFlags() };
  }

  async function loadAddress(address: string, name: string): Promise<boolean> {
    // Object addresses have the page's own origin too.
    if (new URL(address, location.href).origin !== location.origin) return false;
    if (session.getStatus().isLiveInputActive) void session.stopLiveInputStream();
    if (!(await session.loadAudio(address))) return false;
    core.update({ fileName: name, currentLoadedLocalFile: null, showDeviceMenu: false });
    playlist.clearQueue();
    core.refresh();
    return true;
  }

  async function loadProbeAudioFile(
    request: ProbeAudioRequest | null | undefined,
  ): Promise<ProbeAudioResult> {
    if (!DEV_BUILD || !request) return { ok: false, error: 'Probe audio file is required.' };
    core.supersedeLoads();
    scrubbing.end();
    let fileName = request.name || PROBE_FILE_NAME;
    let isLoaded = false;
    try {
      if (request instanceof File) {
        isLoaded = await playlist.loadFile(request);
      } else if (request.useSelectedFile) {
        const selected = core.read().currentLoadedLocalFile;
        if (!selected) return { ok: false, error: 'No selected local probe audio file is loaded.' };
        fileName = selected.name;
        isLoaded = await playlist.loadFile(selected.file);
      } else if (request.fileUrl) {
        isLoaded = await loadAddress(request.fileUrl, fileName);
      }
    } catch {
      core.refresh();
    }
    if (!isLoaded) return { ok: false, error: 'Probe audio file failed to load.' };
    await core.startPlayback();
    return { ok: true, fileName, ...readFlags() };
  }

  async function stopProbeAudio(): Promise<ProbeAudioResult> {
    scrubbing.end();
    session.stopAudio();
    return { ok: true, ...readFlags() };
  }

  return {
    /** Whoever is offered the demo hears and sees it at once, if nobody clicks sooner. */
    prepareDemoSoon(): void {
      clearTimeout(preparation);
      // Why it fails is told when somebody wants to hear it.
      preparation = setTimeout(() => void prepareDemo().catch(() => {}), DEMO_PREPARATION_DELAY_MS);
    },
    /** A demo that is still on its way is forgotten. */
    reset(): void {
      clearTimeout(preparation);
      demoLoad = null;
      demoSessionId = null;
    },
    actions: { loadDemoAudioFile, loadProbeAudioFile, stopProbeAudio },
  };
}
