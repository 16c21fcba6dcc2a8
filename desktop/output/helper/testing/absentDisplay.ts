/*
 * Answers with fixed values: the same disabled status object at each call, false for a frame,
 * generation 0. The other methods do nothing, so no call leaves a trace that a later one could
 * see.
 */
import type { DisplayOutputStatus } from '#shared';
import type { DisplayOutput } from '../assembleProgram';

/** Stands where the Display output will be: it never shows anything. */
export function createAbsentDisplayOutput(): DisplayOutput {
  const status: DisplayOutputStatus = {
    config: { enabled: false, displayId: null },
    phase: 'disabled',
    error: null,
  };
  return {
    syncConfig: () => status,
    retireObsoleteSelection() {},
    setSourceBootstrapped() {},
    noteProgramCompleted() {},
    producerReady() {},
    receiveFrame: () => false,
    producerError() {},
    producerStopped() {},
    getStatus: () => status,
    getOutputGeneration: () => 0,
    dispose() {},
  };
}
