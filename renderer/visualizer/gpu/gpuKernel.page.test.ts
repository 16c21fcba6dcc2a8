import { If, int, vec4 } from 'three/tsl';
import { expect, test } from 'vitest';
import { createKernelTable } from './gpuKernel';
import { createUploadTable } from './gpuTable';
import { createProbeRenderer, PROBE_BACKENDS, readShaderValues } from './shaderProbe';

test.for(PROBE_BACKENDS)('kernels read tables and each other by index ($backend)', async ({ useWebGL }) => {
  const renderer = await createProbeRenderer(useWebGL);
  const length = 3000; // more than one row of a texture
  const input = createUploadTable({ length, useWebGL });
  input.data.forEach((_, at) => {
    input.data[at] = at - 5000;
  });
  // On WebGPU, each run stores two entries.
  const share = useWebGL ? 1 : 2;
  const doubled = createKernelTable({ length, planes: 2, useWebGL, generations: 2 });
  const double = doubled.createKernel({
    name: 'Double',
    invocations: length / share,
    compute(invocation, store) {
      for (let part = 0; part < share; part++) {
        const index = invocation.mul(share).add(part);
        const value = input.read(index).toVar();
        store(index, [value.mul(2), vec4(value.x, int(index), 0, 0)]);
      }
    },
  });
  const shifted = createKernelTable({ length, planes: 1, useWebGL });
  const shift = shifted.createKernel({
    name: 'Shift',
    invocations: length,
    compute(index, store) {
      const other = int(length - 1)
        .sub(index)
        .toVar();
      const sum = vec4(0).toVar();
      If(index.greaterThan(10), () => {
        sum.assign(doubled.read(other, 0).add(doubled.read(other, 1)));
      });
      store(index, [sum]);
    },
  });
  await Promise.all([double.compile(renderer), shift.compile(renderer)]);
  for (const round of [0, 1, 2]) {
    const before = input.data[0]!;
    input.data[0]! += round;
    input.upload();
    doubled.advance();
    double.run(renderer);
    shift.run(renderer);
    const values = await readShaderValues(renderer, length, (index) => shifted.read(index));
    const expected = (index: number) => {
      if (index <= 10) return [0, 0, 0, 0];
      const entry = length - 1 - index;
      const [x, y, z, w] = input.data.subarray(4 * entry, 4 * entry + 4);
      return [3 * x!, 2 * y! + entry, 2 * z!, 2 * w!];
    };
    for (const index of [0, 10, 11, 1023, 1024, 2500, 2999])
      expect(values[index], `${index}`).toEqual(expected(index));
    const [previous] = await readShaderValues(renderer, 1, () => doubled.readPrevious(int(0)));
    if (round > 0) expect(previous![0]).toBe(2 * before);
  }
  for (const resource of [input, double, shift, doubled, shifted]) resource.dispose();
  renderer.dispose();
});
