/** Whether a page failed to load only because its load was called off. */
export function isExpectedStageLoadCancellation(error: unknown): boolean {
  return error instanceof Error && /ERR_FAILED \(-2\)|ERR_ABORTED \(-3\)/.test(error.message);
}
