import { useFrame, useThree } from '@react-three/fiber';
import { useEffect, useLayoutEffect, useState } from 'react';
import type { BufferGeometry, Group } from 'three/webgpu';
import { AUDIO_FEATURE_AUTHORITY_ROLES } from '#engine';
import { getAudioSession } from '../../audio/getAudioSession';
import { createFailureLog } from './failureLog';
import { readRendererMode } from './frameDiagnostics';
import { createRenderLoop } from './renderLoop';
import type { RenderLoopProps } from './renderLoopProps';
import { useRaymarchInstrument } from './useRaymarchInstrument';

interface RenderLoopHookOptions extends RenderLoopProps {
  /** The idle logo; without it there is nothing to play yet. */
  readonly tesselGeometry: BufferGeometry | null;
  readonly setIsEngineReady: (ready: boolean) => void;
}

function assertAudioFeatureAuthorityRole(role: unknown): void {
  const roles: readonly unknown[] = Object.values(AUDIO_FEATURE_AUTHORITY_ROLES);
  if (!roles.includes(role)) {
    throw new TypeError(`audioFeatureAuthorityRole must be one of: ${roles.join(', ')}`);
  }
}

/** Runs the render loop of a canvas for as long as the component is mounted; answers what to mount into its scene. */
export function useRenderLoop({ tesselGeometry, setIsEngineReady, ...props }: RenderLoopHookOptions): {
  points: Group | null;
} {
  assertAudioFeatureAuthorityRole(props.audioFeatureAuthorityRole);
  const requestFrame = useThree((state) => state.invalidate);
  const { width, height } = useThree((state) => state.size);
  const pixelRatio = useThree((state) => state.viewport.dpr);
  const audioSession = getAudioSession();
  const { points, ...refs } = useRaymarchInstrument({
    useWebGL: readRendererMode(props.gl) === 'webgl',
    externalFeatureSource: props.externalFeatureSource ?? null,
    audioSession,
    tesselGeometry,
    controlsRef: props.controlsRef,
    setIsEngineReady,
    setLiveInputRuntimeStatus: props.setLiveInputRuntimeStatus ?? null,
    requestRender: requestFrame,
  });
  const [loop] = useState(() => createRenderLoop({ ...refs, audioSession, requestFrame, props }));

  useLayoutEffect(() => loop.setProps(props));
  useEffect(() => loop.connect(), [loop]);

  const { onPerformanceHudSnapshotChange, onAuditSnapshotChange, setLiveInputRuntimeStatus } = props;
  // biome-ignore lint/correctness/useExhaustiveDependencies: another camera, scene or renderer is another surface
  useEffect(
    () => () =>
      loop.resetSurface({ onPerformanceHudSnapshotChange, onAuditSnapshotChange, setLiveInputRuntimeStatus }),
    [
      loop,
      props.camera,
      props.scene,
      props.gl,
      onPerformanceHudSnapshotChange,
      onAuditSnapshotChange,
      setLiveInputRuntimeStatus,
    ],
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies: every new nonce resets it
  useEffect(() => loop.resetAdaptiveQuality(), [loop, props.adaptiveResetNonce]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the loop reads the role from its props
  useEffect(() => loop.changeAuthorityRole(), [loop, props.audioFeatureAuthorityRole]);
  const cameraRenderKey = props.cameraRenderKey ?? null;
  useEffect(() => {
    if (cameraRenderKey !== null) loop.requestPresentation();
  }, [loop, cameraRenderKey]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the canvas stretches its last frame to a new size
  useEffect(() => loop.requestPresentation(), [loop, width, height, pixelRatio]);
  useEffect(() => loop.noteRenderProfile(props.renderProfile), [loop, props.renderProfile]);

  const followsControls = props.enableControlEventSync ?? true;
  // biome-ignore lint/correctness/useExhaustiveDependencies: another holder holds other controls
  useEffect(
    () => (followsControls ? loop.followAudioControls() : undefined),
    [loop, followsControls, props.controlsRef],
  );

  const structuralVersion = props.structuralControlVersion ?? 0;
  const { controlsRef } = props;
  // In the same commit as the props: no frame may claim a version whose controls it hasn't taken.
  useLayoutEffect(() => {
    if (Number.isInteger(structuralVersion) && structuralVersion > 0) {
      loop.queueStructuralControls(controlsRef.current);
    }
  }, [loop, structuralVersion, controlsRef]);

  const [logFailure] = useState(() => createFailureLog('The render loop rests'));
  // A priority above 0 leaves all drawing to the loop.
  useFrame((state) => {
    const freeRunning = state.frameloop === 'always';
    try {
      loop.frame({
        scene: state.scene,
        camera: state.camera,
        elapsedSeconds: state.clock.elapsedTime,
        freeRunning,
        // Who asks for frames one by one brings them to people elsewhere.
        isUnseen: freeRunning && document.hidden,
        surfaceSize: state.size,
        canvasPixelRatio: state.viewport.dpr,
      });
    } catch (error) {
      // The renderer's owner learns of a lost GPU by itself; until it has replaced it, the canvas rests.
      logFailure(error);
    }
  }, 1);

  return { points };
}
