import type { Camera, MRTNode, Object3D, RenderTarget, Scene } from 'three/webgpu';

/** What is drawn, from where and into what: enough to compile its shaders before it is drawn. */
interface RenderPass {
  readonly scene: Scene;
  readonly camera: Camera;
  /** The part of the scene to compile; all of it when absent. */
  readonly object?: Object3D;
  /** The canvas when absent. */
  readonly target?: RenderTarget | null;
  readonly mrt?: MRTNode | null;
  /** Asked when its turn comes: what has gone meanwhile may lack what its shaders are built from. */
  readonly isWanted?: () => boolean;
}

/** As much of a renderer as compiling needs. */
export interface CompilingRenderer {
  readonly initialized: boolean;
  readonly backend: object;
  getRenderTarget(): RenderTarget | null;
  setRenderTarget(target: RenderTarget | null): void;
  getMRT?(): MRTNode | null;
  setMRT?(mrt: MRTNode | null): unknown;
  compileAsync(object: Object3D, camera: Camera, scene: Scene): Promise<unknown>;
}

/** What a renderer's bindings were before a compilation borrowed them, and what it made of them. */
interface ActiveCompilation {
  readonly previousTarget: RenderTarget | null;
  readonly previousMrt: MRTNode | null;
  readonly target: RenderTarget | null;
  readonly mrt: MRTNode | null;
}

const activeCompilations = new WeakMap<CompilingRenderer, ActiveCompilation>();
const compilationTails = new WeakMap<CompilingRenderer, Promise<void>>();

function bind(renderer: CompilingRenderer, target: RenderTarget | null, mrt: MRTNode | null) {
  renderer.setRenderTarget(target);
  renderer.setMRT?.(mrt);
}

async function compileRenderPass(renderer: CompilingRenderer, pass: RenderPass) {
  if (pass.isWanted?.() === false) return;
  const active: ActiveCompilation = {
    previousTarget: renderer.getRenderTarget(),
    previousMrt: renderer.getMRT?.() ?? null,
    target: pass.target ?? null,
    mrt: pass.mrt ?? null,
  };
  activeCompilations.set(renderer, active);
  try {
    bind(renderer, active.target, active.mrt);
    await renderer.compileAsync(pass.object ?? pass.scene, pass.camera, pass.scene);
  } finally {
    activeCompilations.delete(renderer);
    bind(renderer, active.previousTarget, active.previousMrt);
  }
}

/**
 * Compiles a pass while frames go on. Only one compilation at a time holds a renderer's bindings, so they queue;
 * one that fails tells its own caller and holds up nobody.
 */
export async function queuePassCompilation(renderer: CompilingRenderer, pass: RenderPass): Promise<void> {
  if (!renderer.initialized) throw new Error('Renderer must be initialized before pass compilation');
  const previous = compilationTails.get(renderer);
  const compilation = previous
    ? previous.then(() => compileRenderPass(renderer, pass))
    : compileRenderPass(renderer, pass);
  const tail = compilation
    .catch(() => {})
    .then(() => {
      if (compilationTails.get(renderer) === tail) compilationTails.delete(renderer);
    });
  compilationTails.set(renderer, tail);
  return compilation;
}

/** Draws into what was bound before a compilation borrowed the renderer, if one has. */
export function withPreviousRenderTarget<Result>(renderer: CompilingRenderer, draw: () => Result): Result {
  const active = activeCompilations.get(renderer);
  if (!active) return draw();
  bind(renderer, active.previousTarget, active.previousMrt);
  try {
    return draw();
  } finally {
    bind(renderer, active.target, active.mrt);
  }
}
