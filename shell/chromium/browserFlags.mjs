// Which flags an installed Chromium needs on this machine. Plain JavaScript without dependencies: the test
// runner and the start script read it before anything is built.
import { readdirSync } from 'node:fs';

/** Whether a GPU driver is there to be used; only Linux can tell before the browser starts. */
export function hasGpu(platform = process.platform) {
  if (platform !== 'linux') return true;
  try {
    return readdirSync('/dev/dri').some((name) => name.startsWith('renderD'));
  } catch {
    return false;
  }
}

/** The flags that give pages WebGPU: on the GPU where there is one, else drawn in software. */
export function webGpuFlags({ platform = process.platform, gpu = hasGpu(platform) } = {}) {
  if (!gpu) {
    return [
      '--enable-unsafe-webgpu',
      '--use-webgpu-adapter=swiftshader',
      '--use-angle=swiftshader',
      '--enable-features=Vulkan',
      '--use-vulkan=swiftshader',
      '--ignore-gpu-blocklist',
    ];
  }
  return platform === 'linux' ? ['--enable-unsafe-webgpu', '--enable-features=Vulkan'] : [];
}

/**
 * The flags of a browser whose pages people see. Without a GPU, composing them through one that is only imitated would
 * cost more than most pictures do. Such a browser shows no WebGPU canvas: pages bring what they draw to another one.
 */
export function compositingFlags({ gpu = hasGpu() } = {}) {
  return gpu ? [] : ['--disable-gpu-compositing'];
}
