/** What stands over the performer's preview while it shows no picture. */
export interface PerformerPreviewStatus {
  readonly state: 'preview-mirror-disabled' | 'unsupported' | 'startup-failed' | 'recovering' | 'connecting';
  readonly title: string;
  readonly message: string;
}

/** How far the preview of the program output has come. */
export interface PerformerPreviewState {
  readonly requested?: boolean;
  readonly rendering?: boolean;
  readonly supported?: boolean;
  readonly startupFailed?: boolean;
  readonly recovering?: boolean;
  readonly connected?: boolean;
  readonly canvasAttached?: boolean;
  readonly failureReason?: string | null;
  readonly lastError?: string | null;
}

export const PREVIEW_MIRROR_DISABLED_REASON =
  'Preview shared-texture transfer is disabled while native output is active.';

/** Null while nothing needs saying: no preview is wanted, or it shows its picture. */
export function describePerformerPreviewStatus(
  preview: PerformerPreviewState | null | undefined,
): PerformerPreviewStatus | null {
  if (preview?.requested !== true || preview.rendering === true) return null;
  if (preview.supported === false) {
    const reason = preview.failureReason || preview.lastError;
    return reason === PREVIEW_MIRROR_DISABLED_REASON
      ? {
          state: 'preview-mirror-disabled',
          title: 'In-app preview disabled',
          message:
            'Native output is publishing directly. The app mirror is disabled to keep the output path stable.',
        }
      : {
          state: 'unsupported',
          title: 'Preview unavailable',
          message: reason || 'Perform requires the authoritative preview path on this platform and backend.',
        };
  }
  if (preview.startupFailed) {
    return {
      state: 'startup-failed',
      title: 'Performer startup failed',
      message: preview.failureReason || 'The authoritative output stage did not become healthy in time.',
    };
  }
  if (preview.recovering) {
    return {
      state: 'recovering',
      title: 'Preview recovering',
      message: 'Restoring the authoritative output stage and preview delivery.',
    };
  }
  if (preview.connected === false || preview.canvasAttached === false) {
    return {
      state: 'connecting',
      title: 'Connecting preview',
      message: 'Connecting the authoritative performer preview to the desktop window.',
    };
  }
  return {
    state: 'connecting',
    title: 'Waiting for preview frames',
    message: 'The authoritative output stage has not delivered preview frames yet.',
  };
}
