import { type ReactNode, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import {
  AudioRuntimeContext,
  LiveInputRuntimeContext,
  useAudioRuntime,
  useLiveInputRuntime,
} from '../../audio/runtime/audioRuntimeContexts';
import { useExternalStoreSnapshot } from '../../page/externalStoreSnapshot';
import type { DesktopOutputController } from '../controller/desktopOutputController';
import type { AppMode } from '../status/performSupport';
import { createShowLiveAction } from './showLiveAction';
import {
  buildAuthoritativeSceneLiveState,
  describeShowAudio,
  rememberOnAirSince,
  resolveOnAirKey,
} from './showLiveInput';

/**
 * During a show, lets everything below it see and work the stage's live input in place of this window's own. It is also
 * where the controller hears of this window's sound, and the desktop whether a show is on air.
 */
export function AuthoritativePerformerAudioProvider({
  appMode,
  controller,
  children,
}: {
  readonly appMode: AppMode;
  readonly controller: DesktopOutputController;
  readonly children: ReactNode;
}) {
  const audio = useAudioRuntime()!;
  const scene = useLiveInputRuntime()!;
  const isPerformer = appMode === 'performer';
  const stage = useExternalStoreSnapshot(controller, (output) => output!.authoritativePerformerAudio);
  const liveInputHandoffPending = useExternalStoreSnapshot(
    controller,
    (output) => output!.liveInputHandoffPending,
  );
  const outputTransitionPending = useExternalStoreSnapshot(
    controller,
    (output) => output!.outputTransitionPending,
  );
  const show = useMemo(
    () => ({ authoritativePerformerAudio: stage, liveInputHandoffPending, outputTransitionPending }),
    [stage, liveInputHandoffPending, outputTransitionPending],
  );

  useLayoutEffect(() => controller.followAudio(audio), [controller, audio]);

  const [isStarting, setStarting] = useState(false);
  const latestAudio = useRef(audio);
  useLayoutEffect(() => {
    latestAudio.current = audio;
  });
  const [handleLiveAction] = useState(() =>
    createShowLiveAction({
      readAudio: () => latestAudio.current,
      // What was pressed a moment ago counts, though nobody has seen it yet.
      readShow: controller.getSnapshot,
      restartOutput: controller.restartOutput,
      setStarting,
    }),
  );

  useEffect(() => {
    // A file ends where the show begins; a live input is handed over.
    if (isPerformer) latestAudio.current.handleStop().catch(() => {});
  }, [isPerformer]);

  const [readOnAirSince] = useState(() => rememberOnAirSince());
  const onAirKey = isPerformer ? resolveOnAirKey(stage, audio) : null;
  const onAirSince = readOnAirSince(onAirKey);
  const isOnAir = onAirKey !== null;
  useEffect(() => globalThis.desktopApi?.windowControls?.setShowOnAir(isOnAir), [isOnAir]);

  const showAudio = useMemo(
    () =>
      isPerformer
        ? {
            ...audio,
            ...describeShowAudio({ audio, show, isStarting }),
            liveInputOnAirSince: onAirSince,
            handleSourceChange: async () => audio.sourceSession,
            handleSystemToggle: handleLiveAction,
            handleLiveInputAction: handleLiveAction,
          }
        : audio,
    [isPerformer, audio, show, isStarting, onAirSince, handleLiveAction],
  );
  const showScene = useMemo(
    () => (isPerformer ? buildAuthoritativeSceneLiveState(scene, audio, stage) : scene),
    [isPerformer, scene, audio, stage],
  );
  return (
    <AudioRuntimeContext value={showAudio}>
      <LiveInputRuntimeContext value={showScene}>{children}</LiveInputRuntimeContext>
    </AudioRuntimeContext>
  );
}
