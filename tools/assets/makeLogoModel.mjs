// Makes the idle logo, public/glb/Tessel_v2.glb: run `node tools/assets/makeLogoModel.mjs` after a change here.
//
// The solid is a cube within a cube, joined at the corners: the frame of a tesseract, drawn as if it were of water.
// It is described by distances, so its beams flow into each other, and turned into triangles by surface nets.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { ROOT } from '../prepare.mjs';

const OUTER = 1;
const INNER = 0.45;
const OUTER_THICKNESS = 0.1;
const INNER_THICKNESS = 0.08;
/** How far two beams reach for each other where they meet. */
const FLOW = 0.03;
const CELLS = 27;
const EXTENT = OUTER + 0.16;

const corners = [0, 1, 2, 3, 4, 5, 6, 7].map((bits) =>
  [bits & 1, bits & 2, bits & 4].map((bit) => (bit ? 1 : -1)),
);

/** Each beam runs from one point to another and is as thick at its ends as they say. */
const beams = corners.flatMap((corner, index) => {
  const at = (size, [x, y, z]) => [size * x, size * y, size * z];
  const edges = [1, 2, 4]
    .filter((bit) => !(index & bit))
    .flatMap((bit) => [
      {
        from: at(OUTER, corner),
        to: at(OUTER, corners[index | bit]),
        thickness: [OUTER_THICKNESS, OUTER_THICKNESS],
      },
      {
        from: at(INNER, corner),
        to: at(INNER, corners[index | bit]),
        thickness: [INNER_THICKNESS, INNER_THICKNESS],
      },
    ]);
  const link = {
    from: at(OUTER, corner),
    to: at(INNER, corner),
    thickness: [OUTER_THICKNESS * 0.9, INNER_THICKNESS],
  };
  return [...edges, link];
});

function distanceToBeam([x, y, z], { from, to, thickness }) {
  const way = [to[0] - from[0], to[1] - from[1], to[2] - from[2]];
  const offset = [x - from[0], y - from[1], z - from[2]];
  const length = way[0] ** 2 + way[1] ** 2 + way[2] ** 2;
  const share = Math.min(
    1,
    Math.max(0, (offset[0] * way[0] + offset[1] * way[1] + offset[2] * way[2]) / length),
  );
  const gap = Math.hypot(...offset.map((value, axis) => value - share * way[axis]));
  return gap - thickness[0] - share * (thickness[1] - thickness[0]);
}

/** Below 0 inside the solid. No beam comes before another, so that they flow together alike at every corner. */
function distance(point) {
  const nearness = beams.reduce((sum, beam) => sum + Math.exp(-distanceToBeam(point, beam) / FLOW), 0);
  return -FLOW * Math.log(nearness);
}

function normalAt([x, y, z]) {
  const step = 1e-3;
  const slope = [
    distance([x + step, y, z]) - distance([x - step, y, z]),
    distance([x, y + step, z]) - distance([x, y - step, z]),
    distance([x, y, z + step]) - distance([x, y, z - step]),
  ];
  const length = Math.hypot(...slope);
  return slope.map((value) => value / length);
}

/** One vertex for each cell that the surface passes through, and two triangles for each grid edge that it crosses. */
function buildSurface() {
  const nodes = CELLS + 1;
  const place = (index) => (index / CELLS) * 2 * EXTENT - EXTENT;
  const values = new Float64Array(nodes ** 3);
  const nodeAt = (x, y, z) => x + nodes * (y + nodes * z);
  for (let z = 0; z < nodes; z++)
    for (let y = 0; y < nodes; y++)
      for (let x = 0; x < nodes; x++) values[nodeAt(x, y, z)] = distance([place(x), place(y), place(z)]);

  const positions = [];
  const vertexOfCell = new Map();
  const size = (2 * EXTENT) / CELLS;
  for (let z = 0; z < CELLS; z++)
    for (let y = 0; y < CELLS; y++)
      for (let x = 0; x < CELLS; x++) {
        const sum = [0, 0, 0];
        let crossings = 0;
        for (let corner = 0; corner < 8; corner++)
          for (const bit of [1, 2, 4]) {
            if (corner & bit) continue;
            const at = (bits) => [x + (bits & 1), y + ((bits >> 1) & 1), z + ((bits >> 2) & 1)];
            const [a, b] = [values[nodeAt(...at(corner))], values[nodeAt(...at(corner | bit))]];
            if (a < 0 === b < 0) continue;
            const share = a / (a - b);
            at(corner).forEach((value, axis) => {
              sum[axis] += value + (bit === 1 << axis ? share : 0);
            });
            crossings++;
          }
        if (crossings === 0) continue;
        vertexOfCell.set(nodeAt(x, y, z), positions.length);
        let point = sum.map((value) => (value / crossings) * size - EXTENT);
        // Two steps along the slope bring the vertex onto the surface itself.
        for (let step = 0; step < 2; step++) {
          const normal = normalAt(point);
          const gap = distance(point);
          point = point.map((value, axis) => value - gap * normal[axis]);
        }
        positions.push(point);
      }

  const triangles = [];
  for (let z = 0; z < CELLS; z++)
    for (let y = 0; y < CELLS; y++)
      for (let x = 0; x < CELLS; x++)
        for (const axis of [0, 1, 2]) {
          const here = [x, y, z];
          const next = here.map((value, index) => value + (index === axis ? 1 : 0));
          const inside = values[nodeAt(...here)] < 0;
          if (inside === values[nodeAt(...next)] < 0) continue;
          const [u, v] = [(axis + 1) % 3, (axis + 2) % 3];
          const cell = (back, down) =>
            vertexOfCell.get(
              nodeAt(
                ...here.map((value, index) => value - (index === u ? back : 0) - (index === v ? down : 0)),
              ),
            );
          const ring = [cell(0, 0), cell(1, 0), cell(1, 1), cell(0, 1)];
          if (!inside) ring.reverse();
          triangles.push([ring[0], ring[1], ring[2]], [ring[0], ring[2], ring[3]]);
        }
  return { positions, triangles };
}

/** Whether every edge is passed once in each direction, as on a surface without holes. */
function isClosed(triangles) {
  const edges = new Set(triangles.flatMap(([a, b, c]) => [`${a} ${b}`, `${b} ${c}`, `${c} ${a}`]));
  const isPassedBack = (edge) => edges.has(edge.split(' ').reverse().join(' '));
  return edges.size === 3 * triangles.length && [...edges].every(isPassedBack);
}

/** Binary glTF: a header, then the description, then the numbers, each padded to four bytes. */
function encodeGlb(positions, normals, indices) {
  const pad = (buffer, fill) => Buffer.concat([buffer, Buffer.alloc((4 - (buffer.length % 4)) % 4, fill)]);
  const bounds = (pick) =>
    [0, 1, 2].map((axis) => pick(...positions.map((point) => Math.fround(point[axis]))));
  const parts = [
    { data: Float32Array.from(positions.flat()), target: 34962 },
    { data: Float32Array.from(normals.flat()), target: 34962 },
    { data: Uint16Array.from(indices), target: 34963 },
  ].map(({ data, target }) => ({ bytes: Buffer.from(data.buffer), target }));
  let byteOffset = 0;
  const bufferViews = parts.map(({ bytes, target }) => {
    const view = { buffer: 0, byteOffset, byteLength: bytes.length, target };
    byteOffset += bytes.length;
    return view;
  });
  const numbers = pad(Buffer.concat(parts.map(({ bytes }) => bytes)), 0);
  const vectors = { componentType: 5126, count: positions.length, type: 'VEC3' };
  const description = {
    asset: { version: '2.0' },
    scene: 0,
    scenes: [{ nodes: [0] }],
    nodes: [{ name: 'Tessel', mesh: 0 }],
    meshes: [{ name: 'Tessel', primitives: [{ attributes: { POSITION: 0, NORMAL: 1 }, indices: 2 }] }],
    accessors: [
      { bufferView: 0, ...vectors, min: bounds(Math.min), max: bounds(Math.max) },
      { bufferView: 1, ...vectors },
      { bufferView: 2, componentType: 5123, count: indices.length, type: 'SCALAR' },
    ],
    bufferViews,
    buffers: [{ byteLength: numbers.length }],
  };
  const chunk = (type, body) => {
    const head = Buffer.alloc(8);
    head.writeUInt32LE(body.length, 0);
    head.write(type, 4, 'latin1');
    return Buffer.concat([head, body]);
  };
  const body = Buffer.concat([
    chunk('JSON', pad(Buffer.from(JSON.stringify(description)), ' ')),
    chunk('BIN\0', numbers),
  ]);
  const head = Buffer.alloc(12);
  head.write('glTF', 0, 'latin1');
  head.writeUInt32LE(2, 4);
  head.writeUInt32LE(12 + body.length, 8);
  return Buffer.concat([head, body]);
}

const { positions, triangles } = buildSurface();
if (!isClosed(triangles)) throw new Error('The surface has holes, so the model stays as it was.');
const glb = encodeGlb(positions, positions.map(normalAt), triangles.flat());
writeFileSync(join(ROOT, 'public/glb/Tessel_v2.glb'), glb);
console.log(
  `${positions.length} vertices, ${triangles.length} triangles, ${(glb.length / 1024).toFixed(0)} KB`,
);
