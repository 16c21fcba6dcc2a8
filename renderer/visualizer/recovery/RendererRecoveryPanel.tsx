/*
 * Turns the recovery state and retry count it is given into an alert card, or into nothing while
 * there is no recovery. It keeps no state of its own, so title, hint and button label change only
 * when the caller renders it with other props.
 */
import { useId } from 'react';
import './rendererRecoveryPanel.css';
import type { RendererRecovery } from './rendererLifecycle';

const RENDERER_RECOVERY_COPY = {
  first: {
    title: 'Graphics stopped responding',
    body: "Tessel paused the visuals so they don't freeze. Audio keeps playing and your settings are unchanged.",
  },
  repeated: {
    title: "Graphics still aren't responding",
    body: 'The visuals paused again. Audio keeps playing and your settings are unchanged.',
  },
} as const;

/** Asks the user to restart a picture that was lost twice within a short time. */
export function RendererRecoveryPanel({
  recovery,
  retryCount,
  onRetry,
}: {
  recovery: RendererRecovery | null;
  retryCount: number;
  onRetry: () => void;
}) {
  // Stands before the early return because hooks must run in the same order on every render.
  const id = useId();
  if (!recovery) return null;
  const isRetrying = recovery === 'retrying';
  // While a retry runs, the count already includes it, so one is taken off and the text stays put:
  // 0 awaiting and 1 retrying both give 0, the first text. Awaiting again with 1 gives the
  // repeated one.
  const isRepeated = (isRetrying ? retryCount - 1 : retryCount) > 0;
  const { title, body } = RENDERER_RECOVERY_COPY[isRepeated ? 'repeated' : 'first'];
  return (
    <div className="recovery-layer">
      <div
        aria-describedby={`${id}-body`}
        aria-labelledby={`${id}-title`}
        className="panel recovery-card"
        role="alert"
      >
        <span className="recovery-eyebrow">Visuals paused</span>
        <h2 id={`${id}-title`}>{title}</h2>
        <p id={`${id}-body`}>{body}</p>
        {isRepeated && (
          <p className="recovery-hint">
            If it keeps happening, restart Tessel. Updating your graphics drivers can also help.
          </p>
        )}
        <button aria-disabled={isRetrying} className="text-button" onClick={onRetry} type="button">
          {isRetrying ? 'Restarting visuals…' : 'Restart visuals'}
        </button>
      </div>
    </div>
  );
}
