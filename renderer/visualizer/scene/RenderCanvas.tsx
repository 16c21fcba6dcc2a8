import { Canvas } from '@react-three/fiber';
import type { WebGPURenderer } from 'three/webgpu';
import type { CameraPose } from '#engine';
import { createVisualizerRenderer } from '../gpu/createVisualizerRenderer';
import type { RuntimeFailureListener } from '../gpu/rendererErrorHooks';
import { readRendererBackend } from '../gpu/rendererInfo';
import type { RendererBackend } from '../recovery/rendererLifecycle';
import { VisualizerScene, type VisualizerSceneProps } from './VisualizerScene';

/** The canvas of one renderer, with the picture in it. Another renderer needs another canvas: mount it anew. */
export function RenderCanvas({
  usesWebGl,
  cameraPose,
  onReady,
  onRuntimeFailure,
  ...sceneProps
}: VisualizerSceneProps & {
  usesWebGl: boolean;
  cameraPose: CameraPose;
  onReady: (backend: RendererBackend) => void;
  onRuntimeFailure: RuntimeFailureListener;
}) {
  const { position, up } = cameraPose;
  return (
    <Canvas
      camera={{
        position: [position.x, position.y, position.z],
        up: [up.x, up.y, up.z],
        fov: 65,
        near: 0.1,
        far: 100,
      }}
      className="scene-canvas"
      dpr={[1, Number.POSITIVE_INFINITY]}
      gl={({ canvas }) =>
        createVisualizerRenderer({ canvas: canvas as HTMLCanvasElement }, usesWebGl, {
          alpha: false,
          onRuntimeFailure,
        })
      }
      onCreated={({ gl }) => onReady(readRendererBackend(gl as unknown as WebGPURenderer))}
    >
      <VisualizerScene {...sceneProps} cameraPose={cameraPose} />
    </Canvas>
  );
}
