import { Canvas, type CanvasProps, useFrame } from '@react-three/fiber';
import { type ReactNode, useRef } from 'react';
import type { WebGPURenderer } from 'three/webgpu';
import type { CameraPose } from '#engine';
import { createVisualizerRenderer, type VisualizerRendererOptions } from '../gpu/createVisualizerRenderer';
import type { RuntimeFailureListener } from '../gpu/rendererErrorHooks';
import { readRendererBackend } from '../gpu/rendererInfo';
import type { RendererBackend } from '../recovery/rendererLifecycle';
import { VisualizerScene, type VisualizerSceneProps } from './VisualizerScene';

/** Follows the window to a screen of another density. Asking costs nothing, and no event tells of each change. */
function PixelDensity({ dpr }: { dpr: NonNullable<CanvasProps['dpr']> }) {
  const known = useRef(devicePixelRatio);
  useFrame(({ setDpr }) => {
    if (known.current === devicePixelRatio) return;
    known.current = devicePixelRatio;
    setDpr(dpr);
  });
  return null;
}

/** The canvas of one renderer, with the picture in it. Another renderer needs another canvas: mount it anew. */
export function RenderCanvas({
  usesWebGl,
  cameraPose,
  onReady = () => {},
  onRuntimeFailure,
  dpr = [1, Number.POSITIVE_INFINITY],
  frameloop,
  rendererOptions = { alpha: false },
  canvasAttributes = {},
  children,
  ...sceneProps
}: VisualizerSceneProps &
  Pick<CanvasProps, 'dpr' | 'frameloop'> & {
    usesWebGl: boolean;
    cameraPose: CameraPose;
    onReady?: (backend: RendererBackend) => void;
    onRuntimeFailure: RuntimeFailureListener;
    rendererOptions?: VisualizerRendererOptions;
    /** By which others find the canvas. */
    canvasAttributes?: Readonly<Record<string, string>>;
    /** What else stands in the canvas, before the scene. */
    children?: ReactNode;
  }) {
  const { position, up, fov } = cameraPose;
  return (
    <Canvas
      camera={{
        position: [position.x, position.y, position.z],
        up: [up.x, up.y, up.z],
        fov,
        near: 0.1,
        far: 100,
      }}
      className="scene-canvas"
      dpr={dpr}
      frameloop={frameloop}
      gl={(defaults) => {
        const canvas = defaults.canvas as HTMLCanvasElement;
        for (const [name, value] of Object.entries(canvasAttributes)) canvas.setAttribute(name, value);
        return createVisualizerRenderer({ canvas }, usesWebGl, { ...rendererOptions, onRuntimeFailure });
      }}
      onCreated={({ gl }) => onReady(readRendererBackend(gl as unknown as WebGPURenderer))}
    >
      <PixelDensity dpr={dpr} />
      {children}
      <VisualizerScene {...sceneProps} cameraPose={cameraPose} />
    </Canvas>
  );
}
