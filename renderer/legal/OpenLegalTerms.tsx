/*
 * Loads the terms and this device's acceptance status once, on mount, and shows them in a modal
 * that either asks for acceptance or only lets people read. The acceptance prop picks between the
 * two: null gives a reader with a Done button, otherwise the footer offers Accept beside Cancel or
 * Decline. Document and status arrive together as one state value, and everything below derives
 * from it, so before loading ends or after it fails the view works with a null document. While an
 * acceptance is under way, closing and declining do nothing. The small components at the end draw
 * the tabs, the two panels and the footer note.
 */
import { type KeyboardEvent, useEffect, useMemo, useRef, useState } from 'react';
import {
  DESKTOP_LEGAL_DOCUMENT_TITLE,
  DESKTOP_LEGAL_SUMMARY_TITLE,
  type DesktopLegalAcceptanceStatus,
  type DesktopLegalDocument,
} from '#shared';
import { invokeWithMissingIpcHandlerRetry } from '../page/invokeWithMissingIpcHandlerRetry';
import { Icon } from '../theme/Icon';
import { ModalDialog } from '../theme/ModalDialog';
import { LegalDocumentView } from './LegalDocumentView';
import { formatLegalAcceptedAt, formatLegalEffectiveDate } from './legalDates';
import { parseLegalDocumentBlocks, parseTermsGlanceItems } from './legalText';
import './legalTerms.css';

/**
 * The names also form the panel ids, legal-panel-glance and legal-panel-full, to which
 * aria-controls points. The order sets the position of the highlight and what the arrow keys
 * reach.
 */
const LEGAL_DIALOG_TABS = [
  { name: 'glance', label: 'At a glance' },
  { name: 'full', label: 'Full agreement' },
] as const;
type LegalDialogTab = (typeof LEGAL_DIALOG_TABS)[number]['name'];

/**
 * Kept as one value so that a document never shows beside a status that has not been read yet.
 */
interface LoadedTerms {
  readonly document: DesktopLegalDocument;
  readonly status: DesktopLegalAcceptanceStatus;
}

/**
 * Both reads run side by side, and if either fails the whole load fails. Without the desktop API
 * the throw becomes a rejected promise, so the caller handles it like any other failure.
 */
async function loadTerms(): Promise<LoadedTerms> {
  const legal = globalThis.desktopApi?.legal;
  if (!legal) throw new Error('Tessel legal terms are unavailable in this build.');
  const [document, status] = await Promise.all([
    invokeWithMissingIpcHandlerRetry(legal.getDocument),
    invokeWithMissingIpcHandlerRetry(legal.getAcceptanceStatus),
  ]);
  return { document, status };
}

/**
 * Anything can be thrown, so only a real Error gives its message; for other values the caller's
 * sentence is shown.
 */
const readFailure = (error: unknown, otherwise: string) =>
  error instanceof Error ? error.message : otherwise;

interface OpenLegalTermsProps {
  /** Null while people only read. */
  readonly acceptance: { readonly description: string; readonly isDismissible: boolean } | null;
  /**
   * Runs after a successful press on Accept, and also after loading when the current version turns
   * out to be accepted already. The dialog doesn't close itself; that is left to the parent.
   */
  readonly onAccepted: (status: DesktopLegalAcceptanceStatus) => void;
  readonly onClose: () => void;
}

/** The dialog that shows the terms, from the moment it opens until it is closed. */
export function OpenLegalTerms({ acceptance, onAccepted, onClose }: OpenLegalTermsProps) {
  const [terms, setTerms] = useState<LoadedTerms | null>(null);
  const [isLoading, setLoading] = useState(true);
  const [isAccepting, setAccepting] = useState(false);
  // An empty string means no failure. Loading and accepting share it, so a new attempt to accept
  // first clears the old message.
  const [failure, setFailure] = useState('');
  const [tab, setTab] = useState<LegalDialogTab>('glance');
  const bodyRef = useRef<HTMLDivElement>(null);
  // The loading effect runs once and would otherwise keep the props of the first render. Each
  // render writes the newest ones here, so a load that ends late calls the current onAccepted and
  // sees whether acceptance is still asked for.
  const latest = useRef({ acceptance, onAccepted });
  latest.current = { acceptance, onAccepted };

  useEffect(() => {
    let isOpen = true;
    loadTerms()
      .then((loaded) => {
        // A dialog closed during loading must neither set state nor report an acceptance.
        if (!isOpen) return;
        setTerms(loaded);
        const { status, document } = loaded;
        // Accepted meanwhile, or by another window: there is nothing left to ask.
        if (
          latest.current.acceptance &&
          status.accepted &&
          status.acceptedTermsVersion === document.termsVersion
        )
          latest.current.onAccepted(status);
      })
      .catch((error) => isOpen && setFailure(readFailure(error, 'Tessel legal terms could not be loaded.')))
      .finally(() => isOpen && setLoading(false));
    // The requests can't be called back, so this flag makes their results count for nothing once
    // the dialog is gone.
    return () => {
      isOpen = false;
    };
  }, []);

  // Sends the version of the document on screen, so what is recorded is what the person could
  // read. An answer with accepted false is no exception: it shows the message about outdated terms
  // and leaves the dialog open.
  async function accept({ termsVersion }: DesktopLegalDocument) {
    if (isAccepting) return;
    setAccepting(true);
    setFailure('');
    try {
      const status = await globalThis.desktopApi!.legal.acceptTerms(termsVersion);
      if (status.accepted) onAccepted(status);
      else setFailure('These terms are no longer current. Please restart Tessel.');
    } catch (error) {
      setFailure(readFailure(error, 'Tessel legal terms could not be accepted.'));
    }
    // Reached after success, refusal and error alike, since the catch lets nothing through.
    // Without it a failed attempt would leave every button of the dialog blocked.
    setAccepting(false);
  }

  // Both panels scroll in the same element, so without the reset the new text would open at the
  // depth the old one was scrolled to.
  function selectTab(next: LegalDialogTab) {
    setTab(next);
    bodyRef.current?.scrollTo(0, 0);
  }

  const document = terms?.document ?? null;
  const effectiveDate = formatLegalEffectiveDate(document?.effectiveDate);
  // Reading can always be ended. When acceptance is asked for, only isDismissible allows it;
  // otherwise the close button is missing and Cancel becomes Decline & Quit.
  const isClosable = !acceptance || acceptance.isDismissible;
  // The chosen tab counts only when there is a summary. With none, or with no document after a
  // failed load, the full panel shows although tab still says glance, and its fallback text fills
  // the gap.
  const shownTab = document?.summaryText ? tab : 'full';
  // Also handles the modal's own onDismiss, so the check has to be here and not just on the
  // buttons.
  const close = () => {
    if (isClosable && !isAccepting) onClose();
  };
  // Blocked while accepting, so that a hasty second press can't decline what the first one
  // accepted.
  const decline = () => {
    if (!isAccepting) globalThis.desktopApi?.legal.decline();
  };

  return (
    <ModalDialog className="legal-terms" describedBy="legal-intro" labelledBy="legal-title" onDismiss={close}>
      <header className="modal-head">
        <div>
          <p className="modal-kicker">{acceptance ? 'Before you continue' : 'Legal'}</p>
          <h2 id="legal-title">{document?.title || DESKTOP_LEGAL_DOCUMENT_TITLE}</h2>
          <p id="legal-intro">
            {acceptance?.description ??
              (effectiveDate ? `Effective ${effectiveDate}` : 'Tessel desktop terms and product license.')}
          </p>
        </div>
        {isClosable && (
          <button aria-label="Close" className="icon-button" onClick={close} type="button">
            <Icon>
              <path d="M6 6l12 12M18 6 6 18" />
            </Icon>
          </button>
        )}
      </header>
      {document && (
        <div className="legal-toolbar">
          {document.summaryText && <TermsTabs onSelect={selectTab} selected={shownTab} />}
          <span className="legal-version">{document.termsVersion}</span>
        </div>
      )}
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a text that scrolls must be reached by the keyboard. */}
      <div aria-busy={isLoading} className="modal-body" ref={bodyRef} tabIndex={0}>
        {isLoading && <p role="status">Loading terms…</p>}
        {!isLoading && shownTab === 'glance' && (
          <section
            aria-label={document?.summaryTitle || DESKTOP_LEGAL_SUMMARY_TITLE}
            id="legal-panel-glance"
            role="tabpanel"
          >
            <TermsGlance text={document?.summaryText} />
            <p className="legal-note">
              Plain-language summary. The{' '}
              <button className="legal-link" onClick={() => selectTab('full')} type="button">
                full agreement
              </button>{' '}
              is what binds.
            </p>
          </section>
        )}
        {!isLoading && shownTab === 'full' && (
          <section aria-label="Full agreement" id="legal-panel-full" role="tabpanel">
            <FullAgreement text={document?.text} />
          </section>
        )}
      </div>
      <footer className="modal-foot">
        <TermsNote
          acceptedAt={terms?.status.acceptedAt ?? null}
          asksAcceptance={acceptance !== null}
          failure={failure}
        />
        {!acceptance && (
          <button className="text-button primary-button" onClick={close} type="button">
            Done
          </button>
        )}
        {acceptance && (
          <>
            <button
              aria-disabled={isAccepting}
              className="text-button"
              onClick={isClosable ? close : decline}
              type="button"
            >
              {isClosable ? 'Cancel' : 'Decline & Quit'}
            </button>
            <button
              aria-disabled={isAccepting || !document}
              className="text-button primary-button legal-accept"
              onClick={() => accept(document!)}
              type="button"
            >
              {isAccepting ? 'Accepting…' : 'Accept & Continue'}
            </button>
          </>
        )}
      </footer>
    </ModalDialog>
  );
}

function TermsTabs({
  selected,
  onSelect,
}: {
  readonly selected: LegalDialogTab;
  readonly onSelect: (tab: LegalDialogTab) => void;
}) {
  // Doubles as the CSS variable that places the highlight and as the starting point for the arrow
  // keys.
  const selectedIndex = LEGAL_DIALOG_TABS.findIndex(({ name }) => name === selected);
  function selectByKey(event: KeyboardEvent<HTMLElement>) {
    if (event.key !== 'ArrowLeft' && event.key !== 'ArrowRight') return;
    // Keeps the arrow from doing anything else, such as scrolling; other keys returned above and
    // keep their usual effect.
    event.preventDefault();
    // With two tabs, the next one and the previous one are the same.
    const next = 1 - selectedIndex;
    onSelect(LEGAL_DIALOG_TABS[next]!.name);
    // Only the selected tab has tabIndex 0, so the focus must move along with the selection. The
    // buttons are drawn in the order of LEGAL_DIALOG_TABS, which lets the same index find the
    // right one.
    (event.currentTarget.querySelectorAll('button')[next] as HTMLElement).focus();
  }
  return (
    <div
      aria-label="Terms view"
      className="segmented"
      onKeyDown={selectByKey}
      role="tablist"
      style={{ '--count': LEGAL_DIALOG_TABS.length, '--selected': selectedIndex } as React.CSSProperties}
    >
      <span className="segmented-highlight" />
      {LEGAL_DIALOG_TABS.map(({ name, label }) => (
        <button
          aria-controls={name === selected ? `legal-panel-${name}` : undefined}
          aria-selected={name === selected}
          key={name}
          onClick={() => onSelect(name)}
          role="tab"
          tabIndex={name === selected ? 0 : -1}
          type="button"
        >
          {label}
        </button>
      ))}
    </div>
  );
}

function TermsGlance({ text }: { readonly text: string | undefined }) {
  const items = useMemo(() => parseTermsGlanceItems(text), [text]);
  // A summary without bullets still shows, drawn as ordinary blocks like the agreement; a blank or
  // missing one draws nothing.
  if (items.length === 0)
    return text?.trim() ? <LegalDocumentView blocks={parseLegalDocumentBlocks(text)} /> : null;
  return (
    <dl className="legal-glance">
      {items.map(({ term, detail }) => (
        <div key={detail}>
          <dt>{term}</dt>
          <dd>{detail}</dd>
        </div>
      ))}
    </dl>
  );
}

function FullAgreement({ text }: { readonly text: string | undefined }) {
  // Parsed again only when the text changes, not on each render of the dialog, for instance when
  // accepting starts.
  const blocks = useMemo(() => parseLegalDocumentBlocks(text), [text]);
  return <LegalDocumentView blocks={blocks} fallback="Tessel legal terms are unavailable." />;
}

function TermsNote({
  failure,
  acceptedAt,
  asksAcceptance,
}: {
  readonly failure: string;
  readonly acceptedAt: string | null;
  readonly asksAcceptance: boolean;
}) {
  // A failure outranks the other notes. Next comes the request to accept, and the date of
  // acceptance shows only to those who merely read.
  if (failure)
    return (
      <p className="legal-status legal-failure" role="alert">
        {failure}
      </p>
    );
  if (asksAcceptance) return <p className="legal-status">By accepting, you agree to the full agreement.</p>;
  return (
    <p className="legal-status">
      {acceptedAt && (
        <>
          <Icon size={14}>
            <path d="m5 12.5 4.5 4.5L19 7.5" />
          </Icon>{' '}
          {`Accepted for this device on ${formatLegalAcceptedAt(acceptedAt)}.`}
        </>
      )}
    </p>
  );
}
