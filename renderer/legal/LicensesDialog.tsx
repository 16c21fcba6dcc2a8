/*
 * Shows the license texts of bundled software in a modal dialog, fetched from a file beside the
 * pages when the dialog mounts.
 */
import { useEffect, useState } from 'react';
import { CloseIcon } from '../operator/controls/icons';
import { ModalDialog } from '../theme/ModalDialog';
import './legalTerms.css';

/** Written beside the pages by their build. */
const LICENSES_FILE = './licenses.md';

/**
 * Drops what stands before the first "## " and then the marks themselves: "Intro", "## A", "text"
 * on three lines becomes "A", "text".
 */
async function loadLicenses() {
  const response = await fetch(LICENSES_FILE);
  // Needed because fetch resolves for an HTTP error such as 404 too, and the error page would be
  // shown as licenses.
  if (!response.ok) throw new Error('This build has no license texts.');
  const text = await response.text();
  return text.slice(text.indexOf('## ')).replace(/^## /gm, '');
}

/** The licenses of everything by others that the pages contain. */
export function LicensesDialog({ onClose }: { readonly onClose: () => void }) {
  // Empty until the file arrives.
  const [text, setText] = useState('');
  useEffect(() => {
    // A failure goes to the same state, so its message stands where the licenses would.
    loadLicenses().then(setText, (error: Error) => setText(error.message));
  }, []);
  return (
    <ModalDialog className="legal-terms" labelledBy="licenses-title" onDismiss={onClose}>
      <header className="modal-head">
        <div>
          <p className="modal-kicker">Legal</p>
          <h2 id="licenses-title">Licenses</h2>
          <p>Tessel comes with software by others, each under a license of its own.</p>
        </div>
        <button aria-label="Close" className="icon-button" onClick={onClose} type="button">
          <CloseIcon size={16} />
        </button>
      </header>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a text that scrolls must be reached by the keyboard. */}
      <pre className="modal-body licenses-text" tabIndex={0}>
        {text}
      </pre>
      <footer className="modal-foot">
        <button className="text-button primary-button" onClick={onClose} type="button">
          Done
        </button>
      </footer>
    </ModalDialog>
  );
}
