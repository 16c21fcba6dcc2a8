import { readErrorMessage } from '#engine';

/** Why the stage's page didn't load. */
export interface StageLoadFailure {
  /** The browser's own number for it, where it has told one. */
  readonly errorCode: number | null;
  readonly errorDescription: string;
  readonly validatedUrl: string | null;
  /** Always: what a page embeds may fail without it. */
  readonly isMainFrame: true;
}

function readErrorCode(error: unknown): number | null {
  const [, code] = /\((-\d+)\)/.exec(readErrorMessage(error)) ?? [];
  return code === undefined ? null : Number(code);
}

export const describeStageLoadFailure = (error: unknown, address: string | null): StageLoadFailure => ({
  errorCode: readErrorCode(error),
  errorDescription: readErrorMessage(error),
  validatedUrl: address,
  isMainFrame: true,
});

/** Whether a page failed to load only because its load was called off. */
export const isExpectedStageLoadCancellation = (error: unknown): boolean =>
  [-2, -3].includes(readErrorCode(error) ?? 0);
