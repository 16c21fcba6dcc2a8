import { Canvas } from '@react-three/fiber';
import { useRef, useState } from 'react';
import { type ControlValues, DEFAULT_ACTIVE_CAMERA_POSE, getDefaultControlValues } from '#engine';
import { useAudioFeatureRuntime } from '../../audio/useAudioFeatureRuntime';
import { createVisualizerRenderer } from '../gpu/createVisualizerRenderer';
import { VisualizerScene, type VisualizerSceneProps } from '../scene/VisualizerScene';

const { position, up, fov } = DEFAULT_ACTIVE_CAMERA_POSE;
const CAMERA = {
  position: [position.x, position.y, position.z],
  up: [up.x, up.y, up.z],
  fov,
  near: 0.1,
  far: 100,
} as const;

/** The scene by itself, as a page needs it at least: a canvas that comes back when its GPU is lost, and controls. */
export function BareVisualizer({
  controls = {},
  forceWebGL = false,
  ...sceneProps
}: {
  controls?: Partial<ControlValues>;
  forceWebGL?: boolean;
} & Partial<VisualizerSceneProps>) {
  const controlsRef = useRef<ControlValues>({ ...getDefaultControlValues(), ...controls });
  const [generation, setGeneration] = useState(0);
  useAudioFeatureRuntime({ controlsRef });
  return (
    <Canvas
      key={generation}
      camera={CAMERA as never}
      dpr={1}
      gl={(defaults) =>
        createVisualizerRenderer(defaults as never, forceWebGL, {
          alpha: false,
          onRuntimeFailure: () => setGeneration((lost) => lost + 1),
        }) as never
      }
    >
      <VisualizerScene
        audioFeatureAuthorityRole="local-producer"
        controlsRef={controlsRef}
        performanceProfile={controlsRef.current.renderQualityPreset}
        runtimeGeneration={generation}
        setIsEngineReady={() => {}}
        visualizationMethod="raymarch"
        {...sceneProps}
      />
    </Canvas>
  );
}
