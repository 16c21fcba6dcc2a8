import { CheckRing } from './CheckRing';
import UPDATE_NOTICE_CSS from './updateNotice.css?inline';
import { describeUpdates } from './updateNoticeModel';
import { useUpdateNotice } from './useUpdateNotice';

/** The running version beside the settings button, and the panel in which a new one is offered. */
export function DesktopUpdateNotice() {
  const notice = useUpdateNotice();
  const { status, pending, localError, isOpen, setOpen } = notice;
  if (!status) return null;
  const model = describeUpdates(status, { localError, pending });
  const { panel, hasOffer } = model;
  const { configured, installRecoveryRequired } = status;
  const isBusy = pending !== null;
  const showOffer = hasOffer || installRecoveryRequired;

  return (
    <div className="update-notice">
      <style>{UPDATE_NOTICE_CSS}</style>
      <button
        aria-disabled={isBusy || !configured}
        aria-expanded={showOffer ? isOpen : undefined}
        aria-label={model.accessibleName}
        className="update-control"
        data-min-label={model.versionLabel}
        data-state={model.isChecking ? 'checking' : model.phase}
        onClick={() => (showOffer ? setOpen(true) : notice.check())}
        title={model.title}
        type="button"
      >
        {model.controlLabel}
      </button>
      <CheckRing isChecking={model.isChecking || notice.isShimmering} />
      {isOpen && panel && (
        <section aria-label={panel.eyebrow} className="update-panel panel">
          <p className="update-eyebrow">{panel.eyebrow}</p>
          <h2>{panel.title}</h2>
          {panel.paragraphs.map((text) => (
            <p key={text}>{text}</p>
          ))}
          {panel.notes.length > 0 && (
            <ul>
              {panel.notes.map((note) => (
                <li key={note}>{note}</li>
              ))}
            </ul>
          )}
          <div className="update-actions">
            <button className="update-dismiss" onClick={() => setOpen(false)} type="button">
              {hasOffer ? 'Later' : 'Dismiss'}
            </button>
            {panel.primary ? (
              <button
                aria-disabled={isBusy || !panel.primary.isEnabled}
                onClick={() => notice.runPrimary(panel.primary!.request)}
                type="button"
              >
                {panel.primary.label}
              </button>
            ) : (
              <button aria-disabled={isBusy} onClick={notice.check} type="button">
                Retry
              </button>
            )}
            {model.offersInstaller && (
              <button aria-disabled={isBusy} onClick={notice.downloadInstaller} type="button">
                Download installer
              </button>
            )}
          </div>
        </section>
      )}
    </div>
  );
}
