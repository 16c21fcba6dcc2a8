import { PerspectiveCamera, RenderTarget, Scene } from 'three';
import { expect, test } from 'vitest';
import { type CompilingRenderer, queuePassCompilation, withPreviousRenderTarget } from './passCompilation';

const scene = new Scene();
const camera = new PerspectiveCamera();

/** A renderer that only remembers what is bound, and compiles until it is told how that ended. */
function createRenderer() {
  let bound: RenderTarget | null = null;
  const compilations: { target: RenderTarget | null; end: (failure?: Error) => void }[] = [];
  const renderer: CompilingRenderer = {
    initialized: true,
    backend: {},
    getRenderTarget: () => bound,
    setRenderTarget: (target) => {
      bound = target;
    },
    compileAsync: () =>
      new Promise((resolve, reject) => {
        compilations.push({
          target: bound,
          end: (failure) => (failure ? reject(failure) : resolve(undefined)),
        });
      }),
  };
  return { renderer, compilations };
}
const settle = () => new Promise((resolve) => setTimeout(resolve));

test('compilations of one renderer never overlap, and a failure reaches only its own caller', async () => {
  const { renderer, compilations } = createRenderer();
  const targets = [new RenderTarget(), new RenderTarget(), new RenderTarget()];
  const queued = targets.map((target) => queuePassCompilation(renderer, { scene, camera, target }));
  const outcomes = Promise.allSettled(queued);
  for (const [index, failure] of [undefined, new Error('no such shader'), undefined].entries()) {
    await settle();
    expect(compilations.map(({ target }) => target)).toEqual(targets.slice(0, index + 1));
    compilations[index]!.end(failure);
  }
  expect((await outcomes).map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled']);
  expect(renderer.getRenderTarget()).toBeNull();
});

test('a pass that has gone before its turn is left out', async () => {
  const { renderer, compilations } = createRenderer();
  let isWanted = true;
  const first = queuePassCompilation(renderer, { scene, camera });
  const second = queuePassCompilation(renderer, { scene, camera, isWanted: () => isWanted });
  isWanted = false;
  compilations[0]!.end();
  await Promise.all([first, second]);
  expect(compilations).toHaveLength(1);
});

test('a frame drawn during a compilation lands where it would have without', async () => {
  const { renderer, compilations } = createRenderer();
  const [shown, compiled] = [new RenderTarget(), new RenderTarget()];
  renderer.setRenderTarget(shown);
  const compilation = queuePassCompilation(renderer, { scene, camera, target: compiled });
  expect(withPreviousRenderTarget(renderer, () => renderer.getRenderTarget())).toBe(shown);
  expect(renderer.getRenderTarget()).toBe(compiled);
  expect(() =>
    withPreviousRenderTarget(renderer, () => {
      throw new Error('lost');
    }),
  ).toThrow('lost');
  expect(renderer.getRenderTarget()).toBe(compiled);
  compilations[0]!.end();
  await compilation;
  expect(withPreviousRenderTarget(renderer, () => renderer.getRenderTarget())).toBe(shown);
});

test('an unfinished renderer is refused', async () => {
  const { renderer } = createRenderer();
  await expect(queuePassCompilation({ ...renderer, initialized: false }, { scene, camera })).rejects.toThrow(
    'Renderer must be initialized before pass compilation',
  );
});
