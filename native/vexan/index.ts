// Stands in for the output module that publishes the program to Syphon and Spout. See README.md.
import type { OutputBackend, OutputBackendAvailability } from './contract';

export type * from './contract';
export { createMonitorCapabilityTransport } from './monitorCapabilityTransport';
export { receiveProgram } from './programReceiver';
export { createProgramSession } from './programSession';

let hasToldItsNature = false;

export function getOutputBackendAvailability(backend: OutputBackend): OutputBackendAvailability {
  if (!hasToldItsNature)
    console.warn(
      '[Tessel output] A stand-in publishes the program: Syphon and Spout programs cannot see it.',
    );
  hasToldItsNature = true;
  return { requestedBackend: backend, resolvedBackend: backend, supported: true, reason: null };
}
