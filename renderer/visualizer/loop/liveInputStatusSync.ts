import {
  areLiveInputRuntimeStatusesEqual,
  deriveLiveInputRuntimeStatus,
  type LiveInputErrorCode,
  type LiveInputRuntimeStatus,
  type LiveInputUiState,
  normalizeLiveInputRuntimeStatus,
  type RendererFeatureFrame,
} from '#engine';
import type { FeatureSourceStatus } from './featureView';
import type { SourceStatus } from './frameClocks';

export type LiveInputRuntimeStatusUpdater = (
  update: LiveInputRuntimeStatus | ((previous: LiveInputRuntimeStatus | null) => LiveInputRuntimeStatus),
) => void;

const IN_TRANSITION: readonly unknown[] = ['starting', 'stopping', 'error'];

/** Tells the page how its live input is doing, as the picture sees it; only news is passed on. */
export function syncLiveInputRuntimeStatus({
  status,
  featureFrame,
  featureRuntimeStatus,
  liveInputUiState,
  liveInputErrorCode,
  setLiveInputRuntimeStatus,
  renderLoopRefs,
}: {
  status: SourceStatus | null;
  featureFrame: RendererFeatureFrame | null;
  featureRuntimeStatus: FeatureSourceStatus | null;
  liveInputUiState: LiveInputUiState | null | undefined;
  liveInputErrorCode: LiveInputErrorCode | null | undefined;
  setLiveInputRuntimeStatus: LiveInputRuntimeStatusUpdater | null | undefined;
  renderLoopRefs: { readonly lastLiveInputRuntimeStatusRef: { current: LiveInputRuntimeStatus | null } };
}): LiveInputRuntimeStatus {
  const isConcerned = status?.isLiveInputActive || IN_TRANSITION.includes(liveInputUiState);
  const next = isConcerned
    ? deriveLiveInputRuntimeStatus({
        status: status ?? {},
        featureFrame,
        featureRuntimeStatus,
        liveInputUiState,
        liveInputErrorCode,
      })
    : normalizeLiveInputRuntimeStatus();
  const { lastLiveInputRuntimeStatusRef: last } = renderLoopRefs;
  if (last.current && areLiveInputRuntimeStatusesEqual(last.current, next)) return next;
  last.current = next;
  setLiveInputRuntimeStatus?.((previous) => ({ ...previous, ...next }));
  return next;
}
