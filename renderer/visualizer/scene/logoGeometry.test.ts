/*
 * Builds small models in memory and checks that preparing them gives one centred shape of fixed
 * size, or a clear error. The first model mixes an indexed mesh, an empty one and one without
 * index or normals.
 */
import { BoxGeometry, BufferGeometry, Group, Mesh, SphereGeometry } from 'three/webgpu';
import { expect, test } from 'vitest';
import { prepareLogoGeometry } from './logoGeometry';

test('a logo of any size, place and make fills the same space around the origin', () => {
  const indexed = new Mesh(new BoxGeometry(2, 1, 1));
  const separate = new Mesh(new SphereGeometry(0.2, 8, 6).toNonIndexed());
  separate.position.set(3, 0, 0);
  separate.geometry.deleteAttribute('normal');
  const model = new Group().add(indexed, new Mesh(new BufferGeometry()), separate);
  model.scale.setScalar(40);
  model.position.y = 7;
  const logo = prepareLogoGeometry(model);
  const { min, max } = logo.boundingBox!;
  // Along x the model runs from -1 to 3.2; 4.2 times the scale of 40 is 168, which is brought down
  // to 1.2.
  expect(max.x - min.x).toBeCloseTo(1.2);
  for (const axis of ['x', 'y', 'z'] as const) expect(max[axis] + min[axis]).toBeCloseTo(0);
  expect(logo.getAttribute('normal').count).toBe(logo.getAttribute('position').count);
  // Dropping the index for the merge must happen on a copy.
  expect(indexed.geometry.index).not.toBeNull();
});

test.each([
  [
    'no triangles',
    new Group().add(new Mesh(new BufferGeometry())),
    'does not contain mesh triangle geometry',
  ],
  ['no extent', new Group().add(new Mesh(new BoxGeometry(0, 0, 0))), 'has no spatial extent'],
])('a model with %s is refused', (_name, model, message) => {
  expect(() => prepareLogoGeometry(model)).toThrow(message);
});
