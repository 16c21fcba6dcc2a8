import { installFeatureWorkerHost } from '#engine';

// A test or a bundler may load this file elsewhere; only a worker's scope takes messages and has no document.
if (typeof document === 'undefined' && 'WorkerGlobalScope' in globalThis)
  installFeatureWorkerHost(globalThis as unknown as MessagePort);
