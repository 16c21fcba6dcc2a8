// The module's second entry, "@tessel/vexan/diagnostics".
import type { ProgramSession } from './contract';
import { detailsOf } from './sessionDetails';

/** What clients see the published program as; null while it isn't published. */
export function readProgramSessionClientHandle(session: ProgramSession): string | null {
  return detailsOf(session)?.readClientHandle() ?? null;
}

export function resetProgramSessionTimings(session: ProgramSession): void {
  detailsOf(session)?.resetTimings();
}
