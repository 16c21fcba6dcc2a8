import { useCallback, useEffect, useRef, useState } from 'react';
import { classifyAudioInputDevice } from '../../audio/deviceKinds';
import { useAudioRuntime } from '../../audio/runtime/audioRuntimeContexts';
import { useChromeVisibility } from '../../page/chromeVisibility';
import { useDismiss } from '../../page/useDismiss';
import { useViewportWidth } from '../../page/viewport';
import { ACCEPTED_AUDIO, useAudioFileDrop } from './audioFileDrop';
import { DropOverlay } from './DropOverlay';
import { resolveLiveSourceId, resolveLiveSourceLabel } from './liveSource';
import { SourceNotice } from './SourceNotice';
import { SourcePill } from './SourcePill';
import { type SourceSheetView, SourcesSheet } from './SourcesSheet';
import { formatOpenFileShortcut, resolveSetupGuidePlatform } from './setupGuidePlatform';
import { resolveDockNotice, type SourceNoticeAction } from './sourceNoticeRecord';
import SOURCE_PICKER_CSS from './sourcePicker.css?inline';
import {
  isSourcePillCollapsible,
  resolveQueuePosition,
  resolveSourcePill,
  resolveTransportSlots,
} from './sourcePillState';
import { buildSourceSections, type SourceOption } from './sourceSections';
import { markSourcesOpened, readSourcesOpened } from './sourcesOpened';
import { useAppPlaybackVolume } from './useAppPlaybackVolume';
import { useDockPresence } from './useDockPresence';
import { useLevelMeters } from './useLevelMeters';
import { useOngoingPlayback } from './useOngoingPlayback';
import { useSourceShortcuts } from './useSourceShortcuts';

export { SOURCE_PICKER_CSS };

/** The listener's dock: what the picture hears, how it plays, and the way to everything else it could hear. */
export function SourcePicker() {
  const runtime = useAudioRuntime()!;
  const { chromeHidden, setChromeHold } = useChromeVisibility();
  const dockRef = useRef<HTMLDivElement>(null);
  const fileInputRef = useRef<HTMLInputElement>(null);
  const [view, setView] = useState<SourceSheetView | null>(null);
  const [isVolumeOpen, setVolumeOpen] = useState(false);
  const [areSourcesKnown, setSourcesKnown] = useState(readSourcesOpened);
  const [isDemoLoading, setDemoLoading] = useState(false);
  const [hasDemoFailed, setDemoFailed] = useState(false);
  const [hasDroppedNoSongs, setDroppedNoSongs] = useState(false);
  const { isPresent, readFocus } = useDockPresence(dockRef);
  const hasVolume = useViewportWidth((width) => resolveTransportSlots(width).volume);
  const hasPrevious = useViewportWidth((width) => resolveTransportSlots(width).previous);
  const playbackVolume = useAppPlaybackVolume();

  const { sourceSession, isLiveInputActive, isAudioLoaded, isPlaying, liveInputSelection } = runtime;
  const { refreshNativeSources, selectedLiveInputDeviceKind } = runtime;
  const isPlaybackOngoing = useOngoingPlayback(isPlaying);
  const isSheetOpen = view !== null;
  const host = runtime.platform === 'desktop' ? 'desktop' : 'web';
  const platform = resolveSetupGuidePlatform();
  const { silent, ...meter } = useLevelMeters({ enabled: isLiveInputActive || isPlaying });

  const selectedId = resolveLiveSourceId(liveInputSelection, runtime.selectedLiveDeviceId);
  const activeId = isLiveInputActive ? selectedId : null;
  const liveLabel = resolveLiveSourceLabel(
    selectedLiveInputDeviceKind,
    runtime.selectedLiveDeviceLabel,
    liveInputSelection,
  );
  const source = {
    sourceKind: sourceSession.kind,
    liveUiState: runtime.liveInputUiState,
    liveDeviceKind: selectedLiveInputDeviceKind,
    liveInputSelection,
  };
  const pill = resolveSourcePill({
    ...source,
    // A file is named as soon as it is chosen, also between two of a queue.
    isAudioLoaded: isAudioLoaded || sourceSession.phase === 'loading',
    displayName: runtime.displayName,
    liveDeviceId: selectedId,
    liveDeviceLabel: runtime.selectedLiveDeviceLabel,
    firstLaunch: runtime.showDemoIntroduction,
    lastSourceKind: runtime.lastSourceKind,
    silent: silent || runtime.liveInputWaiting,
  });
  // Nobody who hears a song misses the program that they listened to another time.
  const isHeard = isLiveInputActive || isPlaybackOngoing;
  const notice = resolveDockNotice(isSheetOpen, runtime.nativeSelectionIssue, isHeard, {
    ...source,
    liveErrorCode: runtime.liveInputErrorCode,
    silent,
    waitingFor: runtime.liveInputWaiting ? liveLabel : null,
    sourceUndo: runtime.sourceUndo,
    demoError: hasDemoFailed,
    unplayableFiles: runtime.unplayableFiles,
    absentProgram: runtime.absentProgram,
    droppedNoSongs: hasDroppedNoSongs,
    platform: host,
  });
  const isCollapsible = isSourcePillCollapsible({
    pill,
    isPlaying: isPlaybackOngoing,
    notice,
    sheetOpen: isSheetOpen,
    holding: isPresent || isVolumeOpen,
  });

  const draggedCount = useAudioFileDrop({
    enabled: true,
    onDropFiles(songs) {
      setDroppedNoSongs(songs.length === 0);
      void runtime.openAudioFiles(songs);
    },
  });

  const closeSheet = useCallback(() => setView(null), []);
  const openFile = useCallback(() => {
    setView(null);
    fileInputRef.current?.click();
  }, []);

  function dismissNotice(id: string): void {
    if (id === 'undo') runtime.dismissSourceUndo();
    else if (id === 'no-songs') setDroppedNoSongs(false);
    else if (id === 'absent-program') runtime.dismissAbsentProgram();
    else runtime.dismissUnplayableFiles();
  }

  function toggleSheet(): void {
    // What was only to be read isn't news again when the sheet closes.
    if (notice?.timeoutMs && !notice.action) dismissNotice(notice.id);
    setVolumeOpen(false);
    setView(isSheetOpen ? null : 'sources');
    if (areSourcesKnown) return;
    setSourcesKnown(true);
    markSourcesOpened();
  }

  async function tryDemo(): Promise<void> {
    if (isDemoLoading) return;
    closeSheet();
    setDemoLoading(true);
    setDemoFailed(false);
    try {
      const result = await runtime.loadDemoAudioFile({ autoPlay: true });
      setDemoFailed(!result.ok && !result.cancelled);
    } catch {
      setDemoFailed(true);
    } finally {
      setDemoLoading(false);
    }
  }

  const startSelected = (options?: { recordUndo: boolean }) => {
    if (selectedId) void runtime.startLiveInput(liveInputSelection ?? runtime.selectedLiveDeviceId, options);
  };
  const toggleLive = () => {
    if (isLiveInputActive) void runtime.stopLiveInput();
    else startSelected();
  };

  const noticeActions: { readonly [Action in SourceNoticeAction]: () => void } = {
    undo: () => void runtime.undoSourceChange(),
    retry: () => startSelected({ recordUndo: false }),
    'choose-source': () => setView('sources'),
    'system-audio-help': () => setView('setup'),
    'retry-demo': () => void tryDemo(),
  };

  function pickLive({ needsSetup, deviceId, selection }: SourceOption): void {
    if (needsSetup) {
      setView('setup');
      return;
    }
    closeSheet();
    if (deviceId && deviceId === activeId) void runtime.stopLiveInput();
    else void runtime.startLiveInput(selection ?? deviceId);
  }

  /** A file takes over from whatever is heard now. */
  function playFile(play: () => Promise<boolean>): void {
    closeSheet();
    runtime.switchLiveInputToFile();
    void play();
  }

  useEffect(() => {
    if (isSheetOpen) void refreshNativeSources();
  }, [isSheetOpen, refreshNativeSources]);

  useDismiss(dockRef, { isOpen: isSheetOpen, onDismiss: closeSheet });
  useSourceShortcuts({
    openFile,
    toggleMuted: sourceSession.kind === 'file' && isAudioLoaded ? playbackVolume.toggleMuted : null,
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: what had the focus may have gone with these
  useEffect(readFocus, [readFocus, view, pill.variant, pill.action]);

  useEffect(() => setChromeHold(!isCollapsible), [isCollapsible, setChromeHold]);
  useEffect(() => () => setChromeHold(false), [setChromeHold]);

  const { localFileQueue: queue, activeLocalFileQueueIndex: queueIndex } = runtime;
  return (
    <>
      <style>{SOURCE_PICKER_CSS}</style>
      <input
        accept={ACCEPTED_AUDIO}
        aria-hidden="true"
        hidden
        multiple
        onChange={runtime.handleFileChange}
        ref={fileInputRef}
        tabIndex={-1}
        type="file"
      />
      {draggedCount > 0 && (
        <DropOverlay
          // Only devices are offered again.
          canUndo={!liveInputSelection}
          count={draggedCount}
          liveName={isLiveInputActive ? liveLabel : null}
        />
      )}
      <div
        aria-label="Audio source"
        className="source-dock"
        onBlur={readFocus}
        onFocus={readFocus}
        ref={dockRef}
        role="group"
      >
        {view && (
          <SourcesSheet
            activeDeviceId={activeId}
            host={host}
            isDemoLoading={isDemoLoading}
            liveSections={buildSourceSections({
              nativeSources: runtime.nativeSources,
              devices: runtime.audioDevices,
              classify: classifyAudioInputDevice,
              selectedId,
            })}
            onOpenFile={openFile}
            onPickLive={pickLive}
            onPickQueueIndex={(index) => playFile(() => runtime.playLocalFileAtQueueIndex(index))}
            onPickRecent={(id) => playFile(() => runtime.handleRecentUploadSelect(id))}
            onTryDemo={tryDemo}
            onViewChange={setView}
            permission={{
              needed: host === 'web' && runtime.liveInputPermissionState !== 'granted',
              denied: ['denied', 'unsupported'].includes(runtime.liveInputPermissionState),
              onRequest: runtime.requestLiveInputPermission,
            }}
            platform={platform}
            queue={{
              entries: queue,
              activeIndex: queueIndex,
              autoplay: runtime.isLocalFileQueueAutoplayEnabled,
              onToggleAutoplay: runtime.toggleLocalFileQueueAutoplay,
            }}
            recentUploads={runtime.recentUploads}
            shortcutLabel={formatOpenFileShortcut(platform === 'macos')}
            view={view}
          />
        )}
        <SourceNotice
          notice={notice}
          onAction={(action) => noticeActions[action]()}
          onTimeout={dismissNotice}
        />
        <SourcePill
          collapsed={chromeHidden && isCollapsible}
          file={{
            // Between two songs, too, whoever presses wants silence.
            isPlaying: isPlaying || runtime.isPlayExpected,
            queuePosition: resolveQueuePosition(queue, queueIndex, runtime.displayName),
            onPlayPause: runtime.handlePlayPause,
            onPrevious: runtime.restartOrLoadPreviousLocalFile,
            onNext: runtime.playNextLocalFile,
            previousDisabled: !isAudioLoaded && !runtime.hasPreviousLocalFile,
            nextDisabled: !runtime.hasNextLocalFile,
            timeline: {
              beginScrub: runtime.beginScrub,
              previewScrub: runtime.previewScrub,
              commitScrub: runtime.commitScrub,
              cancelScrub: runtime.cancelScrub,
            },
          }}
          meter={meter}
          onLiveAction={toggleLive}
          onToggleSheet={toggleSheet}
          onVolumeOpenChange={(isOpen) => {
            if (isOpen) closeSheet();
            setVolumeOpen(isOpen);
          }}
          pill={{ ...pill, beckon: pill.beckon && !areSourcesKnown }}
          playbackVolume={playbackVolume}
          sheetOpen={isSheetOpen}
          transportSlots={{ volume: hasVolume, previous: hasPrevious }}
          volumeOpen={isVolumeOpen}
        />
        {runtime.showDemoIntroduction && pill.variant === 'choose' && (
          // Its place stays, so that the pill doesn't move away under the pointer.
          <p className="source-introduction" data-hidden={isSheetOpen || undefined}>
            Drop audio anywhere, or{' '}
            <button onClick={tryDemo} type="button">
              try the demo
            </button>
          </p>
        )}
      </div>
    </>
  );
}
