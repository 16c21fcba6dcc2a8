/*
 * Creates, resizes and replaces the window that the program is painted in, either a plain one for
 * each size or one held by a long-lived host. Both ways work on the shared stage record: they take
 * down what does not fit, get the program session, make the window, enter it in the record, load
 * it and start painting. Each wait may see the request overtaken, so it is asked again afterwards
 * whether it still counts, and the outcome is returned as a result instead of thrown. When a
 * hosted window is lost, recovery gets the first chance to replace it; failing that, the reason is
 * kept and answers later requests until the authority ends.
 */
import { readErrorMessage } from '#engine';
import {
  type DirectDisplayConfig,
  type OutputDisplayRecord,
  type PixelSize,
  PROGRAM_PICTURES_REFUSED,
} from '#shared';
import type { OffscreenWindow } from '#shell';
import type { SinkDeliveryState } from '../program/sinkDeliveryState';
import type { SinkLifecycle } from '../program/sinkLifecycle';
import type { NativeDiagnostics } from '../watch/nativeDiagnostics';
import type { NativeInvalidate } from '../watch/nativeInvalidate';
import type { NativeOutputPatience, NativeRecovery } from '../watch/nativeRecovery';
import { type AuthoritativeRenderHost, createAuthoritativeRenderHost } from './authoritativeRenderHost';
import { resolveDirectDisplayStagePresentation } from './directDisplayStagePresentation';
import type { NativeSurfaceLifecycle } from './nativeSurfaceLifecycle';
import { describeStageLoadFailure, isExpectedStageLoadCancellation } from './stageLoadFailure';
import type { StageSurfaceState } from './stageSurfaceState';
import { type CreateStageWindow, destroyStageWindow, loadStageWindow } from './stageWindow';

/** What came of the wish for a surface. A superseded one has left everything to its successor. */
export type SurfaceResult = { readonly superseded: true } | { readonly error: string | null };

/**
 * Has to be asked anew after each wait. The sync lets it turn false as soon as the configuration
 * object is another one, even if the size is the same.
 */
export interface SurfaceRequest {
  readonly isCurrent: () => boolean;
}

export interface NativeSurfaceTopologyOptions {
  readonly stage: StageSurfaceState;
  readonly nativeSinkState: SinkDeliveryState;
  readonly usingNativeOutput: boolean;
  readonly createWindow: CreateStageWindow;
  readonly getStageUrl: () => string | null;
  readonly patience: Pick<NativeOutputPatience, 'resolveStageReadyTimeoutBudgetMs'>;
  readonly getDisplays: () => readonly OutputDisplayRecord[];
  readonly getDirectDisplayConfig: () => Readonly<DirectDisplayConfig>;
  readonly isNativeOutputSinkEnabled: () => boolean;
  /** Null when the session is no longer wanted by the time it is there. */
  readonly ensureProgramSession: () => Promise<unknown>;
  readonly hasProgramSession: () => boolean;
  readonly ensureActiveNativePublishTarget: () => unknown;
  readonly syncNativePublisher: () => void;
  readonly syncOsrWindowFrameRate: (window: OffscreenWindow) => unknown;
  readonly attachProgramPaintHandler: (window: OffscreenWindow, size: PixelSize) => void;
  /** The long-lived stage has a page that listens. */
  readonly onStageDocumentLoaded: (window: OffscreenWindow) => void;
  readonly surfaces: NativeSurfaceLifecycle;
  readonly lifecycle: Pick<SinkLifecycle, 'resetSinkDeliveryState' | 'setSinkPhase' | 'markSinkUnhealthy'>;
  readonly recovery: Pick<NativeRecovery, 'rearmNativeOutputWatchdogs' | 'replaceLostStage'>;
  readonly repaint: Pick<NativeInvalidate, 'requestNativeOutputRepaint'>;
  readonly diagnostics: Pick<
    NativeDiagnostics,
    | 'pushNativeOutputTrace'
    | 'reportAuthoritativeRenderHostConsoleMessage'
    | 'reportAuthoritativeRenderHostLoadFailure'
  >;
  readonly setNativeOutputError: (error: string) => void;
  readonly emitStatusChange: () => void;
}

const SUPERSEDED: SurfaceResult = Object.freeze({ superseded: true });
const DONE: SurfaceResult = Object.freeze({ error: null });

/**
 * With null on the left, undefined never equals a width, so the result is false and the height is
 * not read.
 */
const isSameSize = (left: PixelSize | null, right: PixelSize) =>
  left?.width === right.width && left.height === right.height;

/** Makes the surface that was asked for, or fits the present one to it. */
export function createNativeSurfaceTopologyRuntime(options: NativeSurfaceTopologyOptions) {
  const { stage, nativeSinkState: sink, surfaces, lifecycle, diagnostics } = options;

  /** Reports that come from a window matter only while it is the stage's. */
  function follow(window: OffscreenWindow) {
    // The test is made when the event comes, not when the listener is added. Teardown empties the
    // record before it destroys the window, so a deliberate close reports nothing.
    const whileCurrent = (report: () => void) => () => {
      if (stage.window === window) report();
    };
    window.page.on(
      'did-start-navigation',
      whileCurrent(() => lifecycle.setSinkPhase('loading', { emit: true })),
    );
    window.page.on(
      'process-gone',
      whileCurrent(() => {
        // The long-lived stage hears of it by itself.
        if (!stage.renderHost) lifecycle.markSinkUnhealthy('Render process exited.');
      }),
    );
    window.on(
      'paint-refused',
      whileCurrent(() => lifecycle.markSinkUnhealthy(PROGRAM_PICTURES_REFUSED)),
    );
    window.on(
      'closed',
      whileCurrent(() => {
        const { renderHost } = stage;
        // A hosted window that closes counts as lost, just like a dead page process. A plain one
        // only needs its record cleared, as it is gone already.
        if (renderHost) return void replaceLostHost(renderHost, new Error('The output stage has closed.'));
        surfaces.clearNativeOutputStageWindowState();
        options.emitStatusChange();
      }),
    );
  }

  /** From here on the window is the one that the program comes from. */
  function install(window: OffscreenWindow, size: PixelSize) {
    stage.window = window;
    stage.frameSize = size;
    sink.requestedFrameSize = size;
    sink.topologyFrameSize = size;
    options.ensureActiveNativePublishTarget();
    options.syncNativePublisher();
    options.syncOsrWindowFrameRate(window);
  }

  function beginPainting(reason: string) {
    options.repaint.requestNativeOutputRepaint(reason);
    options.recovery.rearmNativeOutputWatchdogs(reason);
  }

  async function createOrUpdateNativeOutputStageWindow(
    width: number,
    height: number,
    { isCurrent }: SurfaceRequest,
  ): Promise<SurfaceResult> {
    const size = { width, height };
    if (!isCurrent()) return SUPERSEDED;
    if (stage.window && isSameSize(stage.frameSize, size)) return DONE;
    // The program session outlives the window, since disposeServer is not asked for. Recovery is
    // left running because this may be its own replacement.
    await surfaces.destroyNativeOutputStageWindow({ abandonRecovery: false });
    if (!isCurrent()) return SUPERSEDED;
    const url = options.getStageUrl();
    if (!url) return { error: 'Could not create native output without the main window.' };

    const window = options.createWindow(size);
    const isStage = () => stage.window === window;
    try {
      // The window is not in the record yet, so no surface teardown would find it; it has to be
      // destroyed right here.
      if (options.usingNativeOutput && (!(await options.ensureProgramSession()) || !isCurrent())) {
        await destroyStageWindow(window);
        return SUPERSEDED;
      }
      // Whoever still holds an earlier generation gets no window from now on.
      stage.generation += 1;
      lifecycle.resetSinkDeliveryState();
      install(window, size);
      lifecycle.setSinkPhase('window-created');
      if (options.usingNativeOutput) options.attachProgramPaintHandler(window, size);
      // Listening starts before the load, so that a navigation, a dead process or a close during
      // it is noticed.
      follow(window);
      await loadStageWindow(window, url, options.patience.resolveStageReadyTimeoutBudgetMs());
      if (!isCurrent() || !isStage()) return SUPERSEDED;
      lifecycle.setSinkPhase('url-loaded', { emit: true });
      beginPainting('window load');
      return DONE;
    } catch (error) {
      // Worked out before the cleanup, which changes the record. A window that closes by itself
      // while loading leaves null there; that is not being overtaken, and the error is still told.
      const wasOvertaken = !isCurrent() || (stage.window !== null && !isStage());
      // A window outside the record is destroyed directly, and one that is in it and still wanted
      // goes with the whole surface. If it is in the record but the request was overtaken, it
      // stays for the successor to find.
      if (!isStage()) await destroyStageWindow(window);
      else if (!wasOvertaken) await surfaces.destroyNativeOutputStageWindow();
      if (wasOvertaken) return SUPERSEDED;
      // A cancelled load is no error once the sink is switched off, but it is one while the sink
      // is still wanted.
      const isCancelled = isExpectedStageLoadCancellation(error) && !options.isNativeOutputSinkEnabled();
      return isCancelled ? SUPERSEDED : { error: readErrorMessage(error) };
    }
  }

  function createHost(): AuthoritativeRenderHost {
    const host = createAuthoritativeRenderHost({
      createWindow: options.createWindow,
      getStageUrl: options.getStageUrl,
      resolveLoadTimeoutMs: options.patience.resolveStageReadyTimeoutBudgetMs,
      // The callback may name the host before it is assigned, since it runs only on an event of a
      // window that the host opens later.
      onFatal: (error) => void replaceLostHost(host, error),
    });
    return host;
  }

  /** A browser that ends takes its page along, and both say so. */
  let lostWindow: OffscreenWindow | null = null;

  // Handles the loss of a host's window once, even if both the dead process and the close report
  // it: the second report finds the same window noted and returns. Reports from a host that is no
  // longer the stage's are dropped.
  async function replaceLostHost(host: AuthoritativeRenderHost, error: Error) {
    const window = host.getWindow();
    if (host !== stage.renderHost || (window !== null && window === lostWindow)) return;
    lostWindow = window;
    diagnostics.pushNativeOutputTrace('authoritative-render-host-fatal', { message: error.message });
    console.error('[Tessel output][authoritative-render-host:fatal]', error);
    if (await options.recovery.replaceLostStage(error.message)) return;
    // While recovery was trying, another host may have taken over or the stage may have been
    // ended. The old loss must not count against that.
    if (host !== stage.renderHost) return;
    // Not awaited yet: the failure is noted and the record cleared before the first wait inside,
    // so the status sent next already shows both. A second status follows when the teardown has
    // settled.
    const ended = surfaces.failAuthoritativeRenderHost(host, error);
    options.setNativeOutputError(error.message);
    options.emitStatusChange();
    await ended.catch((failure) => {
      const message = readErrorMessage(failure);
      diagnostics.pushNativeOutputTrace('authoritative-render-host-cleanup-failed', { message });
    });
    options.emitStatusChange();
  }

  async function createOrUpdateAuthoritativeRenderHostWindow(
    width: number,
    height: number,
    { isCurrent }: SurfaceRequest,
  ): Promise<SurfaceResult> {
    if (!isCurrent()) return SUPERSEDED;
    // A function, not a value, because the host can fail during any of the waits below.
    const latched = () =>
      stage.renderHostFailure ? { error: readErrorMessage(stage.renderHostFailure) } : null;
    const failure = latched();
    if (failure) return failure;
    const directDisplay = options.getDirectDisplayConfig();
    const presentation = resolveDirectDisplayStagePresentation(options.getDisplays(), directDisplay);
    if (directDisplay.enabled && !presentation) {
      return { error: 'The selected direct display is unavailable.' };
    }
    const size = presentation?.frameSize ?? { width, height };

    const previousWindow = stage.renderHost?.isActive() ? stage.renderHost.getWindow() : null;
    // True only if the host's living window is also the stage's. A plain window, an empty record
    // or a dead host has to be cleared away first.
    const isHosted = previousWindow !== null && previousWindow === stage.window;
    // Without a program session even a fitting window is not enough; the longer way below gets a
    // new one.
    if (isHosted && isSameSize(stage.frameSize, size) && options.hasProgramSession()) {
      options.syncNativePublisher();
      options.syncOsrWindowFrameRate(previousWindow);
      return DONE;
    }
    if (!isHosted) {
      await surfaces.destroyNativeOutputStageWindow({
        preserveAggregateCounters: true,
        abandonRecovery: false,
      });
      if (!isCurrent()) return SUPERSEDED;
      const diedMeanwhile = latched();
      if (diedMeanwhile) return diedMeanwhile;
    }

    // A host whose window has died is used again and opens another window by itself.
    stage.renderHost ??= createHost();
    const host = stage.renderHost;
    // Teardown empties the host in the record, so this also turns false when the stage is ended
    // under an otherwise current request.
    const isWanted = () => isCurrent() && stage.renderHost === host;
    try {
      if (!(await options.ensureProgramSession()) || !isWanted()) return SUPERSEDED;
      const window = await host.create(size, {
        isCurrent: isWanted,
        prepareWindowForLoad(created) {
          created.page.on('did-finish-load', () => options.onStageDocumentLoaded(created));
          created.on('console-message', diagnostics.reportAuthoritativeRenderHostConsoleMessage);
          options.attachProgramPaintHandler(created, size);
        },
      });
      if (!window || !isWanted()) return SUPERSEDED;
      // Has to be read before install, which would make the two equal in every case.
      const isRetained = window === stage.window;
      if (!isRetained) lifecycle.resetSinkDeliveryState({ preserveAggregateCounters: true });
      // For a retained window this is where the handler gets the new size, since the preparation
      // above ran only when the window was made.
      options.attachProgramPaintHandler(window, size);
      install(window, size);
      if (isRetained) {
        beginPainting('authoritative output resized');
        return DONE;
      }
      // Only for a new window: a retained one already has these listeners, and a second set would
      // report everything twice.
      follow(window);
      beginPainting('window load');
      lifecycle.setSinkPhase('url-loaded', { emit: true });
      return DONE;
    } catch (error) {
      // A host that died for good during the load is no longer in the record, but the request may
      // still be current. Then the kept reason is returned, so that the caller does not take it
      // for a mere overtaking.
      if (!isWanted()) return (isCurrent() && latched()) || SUPERSEDED;
      const failure = describeStageLoadFailure(error, options.getStageUrl());
      diagnostics.reportAuthoritativeRenderHostLoadFailure(failure);
      // Unlike a death, a failed load is not kept as the stage's failure, so the next request
      // makes a new host and tries again.
      await surfaces.destroyAuthoritativeRenderHost();
      return { error: failure.errorDescription };
    }
  }

  return { createOrUpdateNativeOutputStageWindow, createOrUpdateAuthoritativeRenderHostWindow };
}
