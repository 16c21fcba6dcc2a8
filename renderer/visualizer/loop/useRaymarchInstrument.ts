import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { BufferGeometry, Group } from 'three/webgpu';
import { type LiveInputRuntimeStatus, normalizeLiveInputRuntimeStatus } from '#engine';
import type { AudioSession } from '../../audio/session/audioSession';
import { createRuntimeDiagnostics, type RuntimeDiagnostics } from '../diagnostics/runtimeDiagnostics';
import {
  ensureAdaptiveRaymarchController,
  resetAdaptiveRaymarchController,
} from '../runtime/adaptiveRaymarchState';
import type { SurfaceControls } from '../runtime/controlApplication';
import type { FeatureSource } from '../runtime/featureSource';
import { createRaymarchInstrument, type RaymarchInstrument } from '../runtime/raymarchInstrument';
import type { LiveInputRuntimeStatusUpdater } from './liveInputStatusSync';
import type { RenderLoopRefs } from './loopContext';
import type { Holder } from './renderLoopProps';

/**
 * Owns the raymarch instrument of one canvas: makes it when its parts are at hand, replaces it when one of them
 * changes, and keeps what the loop remembers beyond the instrument's life.
 */
export function useRaymarchInstrument({
  useWebGL = false,
  externalFeatureSource = null,
  audioSession,
  tesselGeometry,
  controlsRef,
  setIsEngineReady,
  setLiveInputRuntimeStatus,
  requestRender = null,
}: {
  useWebGL?: boolean;
  externalFeatureSource?: FeatureSource | null;
  audioSession: AudioSession & { readonly featureRuntime?: FeatureSource | null };
  tesselGeometry: BufferGeometry | null;
  controlsRef: Holder<SurfaceControls | null | undefined>;
  setIsEngineReady: (ready: boolean) => void;
  setLiveInputRuntimeStatus: LiveInputRuntimeStatusUpdater | null;
  requestRender?: (() => void) | null;
}): RenderLoopRefs & { readonly points: Group | null } {
  const [points, setPoints] = useState<Group | null>(null);
  const instrumentRef = useRef<RaymarchInstrument | null>(null);
  const featureSourceRef = useRef<FeatureSource | null>(null);
  const [runtimeDiagnosticsRef] = useState<{ current: RuntimeDiagnostics }>(() => ({
    current: createRuntimeDiagnostics(),
  }));
  const lastLiveInputRuntimeStatusRef = useRef<LiveInputRuntimeStatus | null>(null);
  const lastAudioIssueSignatureRef = useRef<string | null>(null);
  const callbacks = useRef({ setIsEngineReady, setLiveInputRuntimeStatus, requestRender });
  useLayoutEffect(() => {
    callbacks.current = { setIsEngineReady, setLiveInputRuntimeStatus, requestRender };
  });

  const featureSource = externalFeatureSource ?? audioSession.featureRuntime ?? null;
  useEffect(() => {
    featureSourceRef.current = featureSource;
    return () => {
      if (featureSourceRef.current === featureSource) featureSourceRef.current = null;
    };
  }, [featureSource]);

  useEffect(() => {
    callbacks.current.setIsEngineReady(false);
    setPoints(null);
    if (!tesselGeometry) return;
    let instrument: RaymarchInstrument | null = null;
    try {
      instrument = createRaymarchInstrument({
        geometry: tesselGeometry,
        source: featureSource,
        volumeShape: controlsRef.current?.volumeShape,
        useWebGL,
        onObservationsRevoked: () => callbacks.current.requestRender?.(),
      });
      ensureAdaptiveRaymarchController(instrument.runtimeState);
      instrumentRef.current = instrument;
      setPoints(instrument.points);
      callbacks.current.setIsEngineReady(true);
    } catch (error) {
      console.error('[Tessel render] The visualizer could not be created', error);
    }
    return () => {
      callbacks.current.setIsEngineReady(false);
      setPoints(null);
      delete globalThis.__tesselPerfMetrics;
      if (instrument) {
        resetAdaptiveRaymarchController(instrument.runtimeState);
        instrument.dispose();
        if (instrumentRef.current === instrument) instrumentRef.current = null;
      }
      lastLiveInputRuntimeStatusRef.current = null;
      callbacks.current.setLiveInputRuntimeStatus?.(normalizeLiveInputRuntimeStatus());
    };
  }, [featureSource, tesselGeometry, controlsRef, useWebGL]);

  return {
    points,
    instrumentRef,
    featureSourceRef,
    runtimeDiagnosticsRef,
    lastLiveInputRuntimeStatusRef,
    lastAudioIssueSignatureRef,
  };
}
