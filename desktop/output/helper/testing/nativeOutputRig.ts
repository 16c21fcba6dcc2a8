// The native output with everything around it played by hand: windows, the stage's page, and the program session.
import { EventEmitter } from 'node:events';
import type { ProgramSession, SubmissionOutcome } from '@tessel/vexan';
import {
  createCanonicalAuthoritativeStatus,
  createDefaultOutputConfig,
  createSupersededOutputConfigError,
  type OutputConfig,
} from '#shared';
import type { OffscreenWindow, SharedTexture } from '#shell';
import { assembleOutputNativeRuntime } from '../assembleOutputNativeRuntime';
import type { RunUnsafeOutputWork } from '../life/helperUpdateWorkSafety';
import { MISSING_SHARED_TEXTURE_HANDLE_ERROR } from '../program/paintState';
import { createProgramDeliveryRuntime, type ProgramDeliveryToken } from '../program/programDelivery';
import { createProgramFrameRuntime } from '../program/programFrameRuntime';
import {
  createDesktopProgramSessionRuntime,
  type NativePublishTarget,
} from '../program/programSessionRuntime';
import { createSinkDeliveryState } from '../program/sinkDeliveryState';
import { createNativeSurfaceSyncRuntime } from '../surfaces/nativeSurfaceSync';
import type { SurfaceRequest, SurfaceResult } from '../surfaces/nativeSurfaceTopology';
import { createStageSurfaceState } from '../surfaces/stageSurfaceState';
import { DEFAULT_NATIVE_OUTPUT_PATIENCE } from '../watch/nativeRecovery';

/** A window whose page does only what it is told to. */
interface PlayedWindow extends OffscreenWindow {
  readonly size: { width: number; height: number };
  readonly told: string[];
  readonly sent: unknown[];
  paint(texture: SharedTexture | null): void;
  refusePaint(): void;
  die(): void;
}

/** A finished program image, and what the publication made of it. */
export const completeFrame = (state: SubmissionOutcome['publication']['state']): SubmissionOutcome => ({
  program: { state: 'completed' },
  publication: { state, attachmentEpoch: '1', revision: '1', reason: null },
});

/** A texture that knows how often it was given back. */
interface PlayedTexture extends SharedTexture {
  releases: number;
}

export function createTexture(width = 1280, height = 720): PlayedTexture {
  const texture: PlayedTexture = {
    releases: 0,
    textureInfo: {
      pixelFormat: 'bgra',
      colorSpace: { primaries: 'bt709', transfer: 'srgb', matrix: 'rgb', range: 'full' },
      codedSize: { width, height },
      visibleRect: { x: 0, y: 0, width, height },
      handle: { ioSurface: new Uint8Array(1) },
    },
    release() {
      // Counts through the closure and not through this, so it also works when handed on detached.
      // A count of 2 means that the texture was given back twice.
      texture.releases += 1;
    },
  };
  return texture;
}

/**
 * Joins the real runtimes around one set of local variables: config, session, target and live
 * phase. A test calls configure, which syncs the surfaces and so makes or resizes windows through
 * createWindow. Painting a texture then leads to the session's submitFrame, which parks the frame
 * in frames until the test settles it. The runtimes read the variables through getters at each
 * call, so a change is seen at once without building anything anew.
 */
export function createNativeOutputRig() {
  const sink = createSinkDeliveryState();
  const stage = createStageSurfaceState();
  const windows: PlayedWindow[] = [];
  // The history of errors, whose last entry is the current one. It starts with null so that
  // reading the last entry finds a value before anything has been set.
  const errors: (string | null)[] = [null];
  const frames: { handle: Uint8Array; settle: (outcome: SubmissionOutcome) => void }[] = [];
  let config: OutputConfig = {
    ...createDefaultOutputConfig(),
    rendererEligible: true,
    resolutionPreset: '720p',
  };
  let session: ProgramSession | null = null;
  let target: NativePublishTarget | null = null;
  let lastTargetId = 0;
  // Live from the start, so a hosted stage counts as having gone live unless a test sets another
  // phase first.
  let livePhase = 'live';

  // Made before the runtimes because their callbacks look up load and runUnsafeOutputWork on it at
  // call time. A test can therefore replace either one on the finished rig and still affect
  // windows that exist already.
  const rig = {
    sink,
    stage,
    windows,
    frames,
    errors,
    statusChanges: 0,
    /** What each page does while it loads. */
    load: async (_url: string): Promise<void> => {},
    runUnsafeOutputWork: (async (work) => work()) as RunUnsafeOutputWork,
    getSession: () => session,
    getWindow: () => stage.window as PlayedWindow | null,
  };

  function createWindow(size: { width: number; height: number }): PlayedWindow {
    const events = new EventEmitter();
    const pageEvents = new EventEmitter();
    let isDestroyed = false;
    let isPainting = false;
    // The flag is set before the event, so whoever listens for the closing already finds the
    // window destroyed.
    const end = () => {
      isDestroyed = true;
      events.emit('closed');
    };
    const window = {
      size: { ...size },
      told: [] as string[],
      sent: [] as unknown[],
      on: events.on.bind(events),
      once: events.once.bind(events),
      off: events.off.bind(events),
      page: {
        on: pageEvents.on.bind(pageEvents),
        once: pageEvents.once.bind(pageEvents),
        off: pageEvents.off.bind(pageEvents),
        isDestroyed: () => isDestroyed,
        // Keeps the payload alone; the channel is dropped.
        send: (_channel: string, payload: unknown) => window.sent.push(payload),
      },
      async loadURL(url: string) {
        // Only the query is noted, for example "load ?outputSink=syphon&outputRenderer=webgpu", so
        // tests needn't know the host.
        window.told.push(`load ${new URL(url).search}`);
        // A load that never settles must still end when its window closes, as a hung page does
        // once its time is up. A load that rejects passes its error on to the caller.
        await Promise.race([rig.load(url), new Promise((resolve) => events.once('closed', resolve))]);
        // Closing wins the race by resolving, so it has to be turned into a failure here;
        // otherwise a dead page would report that it had finished loading.
        if (isDestroyed) throw new Error('The page is gone.');
        pageEvents.emit('did-finish-load');
      },
      setContentSize(width: number, height: number) {
        window.told.push(`resize ${width}x${height}`);
        // Changes the window's own copy of the size in place, so the object that the caller passed
        // to createWindow stays as it was.
        Object.assign(window.size, { width, height });
      },
      startPainting: () => (isPainting = true),
      isPainting: () => isPainting,
      invalidate: () => window.told.push('invalidate'),
      // Closes on a later turn of the event loop. Until then isDestroyed still answers false, so
      // callers have to wait for the closed event.
      destroy: () => void setImmediate(end),
      isDestroyed: () => isDestroyed,
      paint: (texture: SharedTexture | null) => events.emit('paint', texture),
      refusePaint: () => events.emit('paint-refused'),
      die() {
        // The page's process goes first and the window closes right after, both within this call.
        // Listeners of the first event still see a window that isn't destroyed.
        pageEvents.emit('process-gone', { reason: 'killed', exitCode: 9 });
        end();
      },
    };
    windows.push(window as unknown as PlayedWindow);
    return window as unknown as PlayedWindow;
  }

  /** The output module's session, which holds each frame until the test lets it go. */
  const createSession = () =>
    ({
      setPublication: () => ({ revision: '1' }),
      isPublicationAttached: () => true,
      // Stays pending until the test calls settle with an outcome, so a test can look at the state
      // while a frame is still under way.
      submitFrame: ({ handle }) => new Promise((settle) => frames.push({ handle, settle })),
      dispose: async () => {},
    }) as Partial<ProgramSession> as ProgramSession;
  const frameRuntime = createProgramFrameRuntime<ProgramDeliveryToken>({
    onProgramCompleted() {},
    missingSharedTextureHandleError: MISSING_SHARED_TEXTURE_HANDLE_ERROR,
  });
  // Needs both the window and the session, so it has to run again whenever either of them comes or
  // goes.
  const syncNativePublisher = () => frameRuntime.setEnabled(stage.window !== null && session !== null);
  const sessions = createDesktopProgramSessionRuntime({
    usingNativeOutput: true,
    outputServerName: 'Tessel',
    outputBackend: 'syphon',
    outputHandleKind: 'io-surface',
    importVexanOutputModule: async () =>
      ({ createProgramSession: async () => createSession() }) as unknown as typeof import('@tessel/vexan'),
    getProgramSession: () => session,
    setProgramSession: (next) => (session = next),
    getNativePublishTarget: () => target,
    setNativePublishTarget: (next) => (target = next),
    getLastNativePublishTargetId: () => lastTargetId,
    setLastNativePublishTargetId: (id) => (lastTargetId = id),
    syncNativePublisher,
    getSessionOptions: () => ({}) as never,
    onProgramCompleted() {},
  });

  const isSinkOn = () => config.enabledSinks.includes('syphon');
  const isDisplayOn = () => config.directDisplay.enabled;
  const isHosted = () => config.authorityMode === 'output-stage-authoritative';
  // Appends even when the message is unchanged or null, so a test can count how often the error
  // was set as well as read the last one.
  const setNativeOutputError = (error: string | null) => void errors.push(error);

  const programDelivery = createProgramDeliveryRuntime({
    // Deliveries of both kinds take the current publish target's id as their generation: null
    // before there is a target, and a new number once the target is replaced by one with another
    // id.
    getOutputGeneration: () => target?.id ?? null,
    isOutputConfigured: (kind) => (kind === 'transport' ? isSinkOn() : isDisplayOn()),
    resolveTimeoutBudgetMs: () => 8000,
  });
  const output = assembleOutputNativeRuntime({
    nativeSinkState: sink,
    stage,
    usingNativeOutput: true,
    nativeOutputSink: 'syphon',
    detailedDiagnosticsEnabled: true,
    patience: DEFAULT_NATIVE_OUTPUT_PATIENCE,
    createWindow,
    programDelivery,
    getConfig: () => config,
    getDisplays: () => [],
    isNativeOutputSinkEnabled: isSinkOn,
    isProgramOutputConfigured: () => isSinkOn() || isDisplayOn(),
    shouldUseAuthoritativeRenderHost: isHosted,
    isRuntimeActive: () => stage.window !== null,
    // liveStatus is a constant set further down. The arrow puts off the lookup, so this must not
    // be called while the rig is still being built.
    getCurrentStageStatus: () => liveStatus(livePhase),
    isGoingLive: () => livePhase === 'starting',
    hasProgramSession: () => session !== null,
    getPublishTarget: () => target,
    ...sessions,
    submitFrame: frameRuntime.submitFrame,
    syncNativePublisher,
    syncOsrWindowFrameRate() {},
    clearCoordinatorSink() {},
    getStageUrl: () => 'http://stage.test/?outputSink=syphon&outputRenderer=webgpu',
    syncNativeOutputState: sync,
    runUnsafeOutputWork: (work, context) => rig.runUnsafeOutputWork(work, context),
    readStagePerfMetrics: () => null,
    getNativeOutputError: () => errors.at(-1)!,
    setNativeOutputError,
    emitStatusChange: () => (rig.statusChanges += 1),
    debugLog() {},
  });

  const settle =
    (make: (width: number, height: number, request: SurfaceRequest) => Promise<SurfaceResult>) =>
    async (width: number, height: number, request: SurfaceRequest) => {
      // Turns a result into the promise that the surface sync expects. A superseded request throws
      // before anything is recorded, so it leaves the current error alone. Otherwise the result's
      // error is recorded first, where null clears an older one, and only then thrown.
      const result = await make(width, height, request);
      if ('superseded' in result) throw createSupersededOutputConfigError();
      setNativeOutputError(result.error);
      if (result.error) throw new Error(result.error);
    };
  const surfaceSync = createNativeSurfaceSyncRuntime({
    getConfig: () => config,
    backendAdapter: null,
    isNativeOutputSinkEnabled: isSinkOn,
    isBackendSupported: () => true,
    shouldUseAuthoritativeRenderHost: isHosted,
    createOrUpdateNativeOutputStageWindow: settle(output.createOrUpdateNativeOutputStageWindow),
    createOrUpdateAuthoritativeRenderHostWindow: settle(output.createOrUpdateAuthoritativeRenderHostWindow),
    isStageLost: output.isStageLost,
    surfaces: output,
    recovery: output,
    setNativeOutputError,
    syncNativeOutputState: sync,
    emitStatusChange() {},
  });

  function sync() {
    // No run is ever told here that a newer one has taken its place.
    return surfaceSync.runNativeOutputStateSync({ isCurrent: () => true });
  }

  /** What the stage says of itself once its first request to go live has come so far. */
  const liveStatus = (phase: string) =>
    createCanonicalAuthoritativeStatus({
      sinkSessionId: 'stage:1',
      canonicalLive: { phase, desiredActive: true, requestId: 1, settled: phase === 'live' },
    });

  return Object.assign(rig, {
    output,
    liveStatus,
    deactivateTarget: sessions.deactivateNativePublishTarget,
    programDelivery,
    sync,
    /** A new configuration, as the queue applies it. */
    configure(changes: Partial<OutputConfig>): Promise<void> {
      // Merges the top level only: a nested value such as directDisplay replaces the old one
      // whole. The new configuration has to be in place before the sync, which reads it through
      // getConfig.
      config = { ...config, ...changes };
      surfaceSync.noteConfiguration(config);
      return sync();
    },
    setLivePhase(phase: string) {
      // Only changes what the next reading of the status gives; nobody is notified.
      livePhase = phase;
    },
    /** What the coordinator tells of the stage's page. */
    report(facts: Partial<Pick<typeof sink, 'ready' | 'bootstrapped' | 'sessionId' | 'renderCount'>>) {
      // Read before the facts are merged in, as the first acknowledgement can only be told by
      // comparing the two.
      const wasBootstrapped = sink.bootstrapped;
      // The facts come last, so a test can give another session id than stage:1.
      Object.assign(sink, { sessionId: 'stage:1', connected: true }, facts);
      const isNewRender = output.markLatestSeenRenderedFrame();
      // Only the step from false to true asks for a repaint. A stage that is ready but not
      // acknowledged gets the watchdog instead, and one acknowledged earlier gets neither.
      if (sink.bootstrapped && !wasBootstrapped) {
        output.requestNativeOutputRepaint('bootstrap ack');
        output.rearmNativeOutputWatchdogs('bootstrap ack');
      } else if (sink.ready && !sink.bootstrapped) output.scheduleBootstrapAckWatchdog('stage ready');
      if (isNewRender) {
        output.clearProfileRenderAckWatchdog();
        output.handleSteadyStateRenderedFrame(sink.latestSeenRenderCount, sink.latestSeenFrameSequence);
      }
    },
    /** The stage has drawn a frame, its window paints it, and the session takes it. */
    async showFrame(renderCount: number, texture = createTexture()) {
      // Uses this, so showFrame has to be called on the rig and not detached from it.
      this.report({ ready: true, bootstrapped: true, renderCount });
      rig.getWindow()!.paint(texture);
      // If the paint led to no submission, this is an earlier frame or none. Settling a frame a
      // second time has no effect.
      frames.at(-1)?.settle(completeFrame('published'));
      // Lets the chain of promises behind the outcome run out. These turns are microtasks, so no
      // timer fires and no destroyed window closes in between.
      for (let turn = 0; turn < 10; turn += 1) await Promise.resolve();
    },
  });
}

export type NativeOutputRig = ReturnType<typeof createNativeOutputRig>;
