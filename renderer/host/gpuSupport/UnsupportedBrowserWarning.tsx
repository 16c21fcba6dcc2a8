/*
 * Shows an alert card that says why nothing can be drawn, with its wording picked by
 * `resolveUnsupportedScreenCopy` from the reason and the probe. A probe also brings the two
 * actions, reloading the page and copying a report, and its failure code where it has one. That
 * code stays readable on the card when copying fails.
 */
import { useId, useState } from 'react';
import { formatWebGpuDiagnosticsReport } from './diagnosticsReport';
import './unsupportedBrowserWarning.css';
import { resolveUnsupportedScreenCopy, type UnsupportedReason } from './unsupportedScreenCopy';
import type { WebGpuSupportProbe } from './webGpuSupportProbe';

function SupportActions({ probe }: { probe: WebGpuSupportProbe }) {
  // Holds the outcome of the latest attempt only, so a retry that succeeds also takes the
  // 'unavailable' line away.
  const [copyState, setCopyState] = useState<'none' | 'copied' | 'unavailable'>('none');
  const copyDiagnostics = async () => {
    // A page without `navigator.clipboard` throws at the call, and a refused write rejects; both
    // end in the catch.
    try {
      await navigator.clipboard.writeText(formatWebGpuDiagnosticsReport(probe));
      setCopyState('copied');
    } catch {
      setCopyState('unavailable');
    }
  };
  return (
    <div className="unsupported-actions">
      <button className="text-button" onClick={() => window.location.reload()} type="button">
        Try again
      </button>
      <button className="text-button" onClick={copyDiagnostics} type="button">
        {copyState === 'copied' ? 'Diagnostics copied' : 'Copy diagnostics'}
      </button>
      {copyState === 'unavailable' && (
        <small role="status">Copy unavailable. Use the diagnostic code above for support.</small>
      )}
    </div>
  );
}

/** Stands in for everything where nothing can be drawn, and says what to do about it. */
export function UnsupportedBrowserWarning({
  reason = 'browser',
  probe = null,
}: {
  reason?: UnsupportedReason;
  /**
   * Null leaves out the code and the actions, as there would be nothing to report.
   */
  probe?: WebGpuSupportProbe | null;
}) {
  // The ARIA attributes point at the title and message by id, so the suffixes must match below.
  const id = useId();
  const copy = resolveUnsupportedScreenCopy(reason, probe);
  return (
    <div
      aria-describedby={`${id}-message`}
      aria-labelledby={`${id}-title`}
      className="unsupported"
      role="alert"
    >
      <div className="panel unsupported-card">
        <header>
          <img alt="Tessel" height={28} src="/assets/TesselLogoWhite.svg" />
          <span>{copy.eyebrow}</span>
        </header>
        <h1 id={`${id}-title`}>{copy.title}</h1>
        <p id={`${id}-message`}>{copy.message}</p>
        {copy.recoverySteps ? (
          <ol>
            {copy.recoverySteps.map((step) => (
              <li key={step}>{step}</li>
            ))}
          </ol>
        ) : (
          <p>{copy.recommendation}</p>
        )}
        {probe?.failureCode && (
          <p className="unsupported-code">
            Diagnostic code: <code>{probe.failureCode}</code>
          </p>
        )}
        {probe && <SupportActions probe={probe} />}
      </div>
    </div>
  );
}
