/*
 * Opens a dialog when the desktop signals it and fills it with the notes of the running version.
 * The inner component is mounted only while the dialog is open, so each opening loads afresh. Two
 * requests run side by side: one brings the notes for the body, the other a version for the title
 * as long as there is no entry. Notes that have arrived in an open dialog are then marked as seen.
 */
import { useEffect, useState } from 'react';
import type { DesktopChangelogEntry } from '#shared';
import { invokeWithMissingIpcHandlerRetry } from '../page/invokeWithMissingIpcHandlerRetry';
import { ModalDialog } from '../theme/ModalDialog';
import { formatChangelogDate } from './changelogDate';
import './changelogPanel.css';

/** What is new in the running version. Only the menu opens it. */
export function ChangelogPanel() {
  const [isOpen, setOpen] = useState(false);
  // What the subscription returns becomes the effect's cleanup; without a desktop that is
  // undefined, and there is nothing to undo.
  useEffect(() => globalThis.desktopApi?.changelog.subscribeOpenPanel(() => setOpen(true)), []);
  return isOpen ? <OpenChangelog onClose={() => setOpen(false)} /> : null;
}

function OpenChangelog({ onClose }: { readonly onClose: () => void }) {
  const [isLoading, setLoading] = useState(true);
  const [entry, setEntry] = useState<DesktopChangelogEntry | null>(null);
  const [installedVersion, setInstalledVersion] = useState('');

  useEffect(() => {
    const changelog = globalThis.desktopApi?.changelog;
    if (!changelog) return setLoading(false);
    let isOpen = true;
    async function load() {
      // A failed request becomes null and so ends in the same text as an empty list, instead of
      // leaving the dialog loading.
      const notes = await invokeWithMissingIpcHandlerRetry(changelog!.getNotesForCurrentVersion).catch(
        () => null,
      );
      // The reply may come after the dialog was closed. Then no state is set, and the version is
      // not marked as seen.
      if (!isOpen) return;
      setEntry(notes);
      setLoading(false);
      if (notes?.version && notes.notes.length > 0)
        invokeWithMissingIpcHandlerRetry(() => changelog!.markSeen(notes.version)).catch(() => {});
    }
    load();
    invokeWithMissingIpcHandlerRetry(changelog.getSeenStatus).then(
      ({ currentVersion }) => isOpen && setInstalledVersion(currentVersion),
      () => {},
    );
    return () => {
      isOpen = false;
    };
  }, []);

  const date = formatChangelogDate(entry?.publishedAt);
  return (
    <ModalDialog className="changelog-panel" labelledBy="changelog-title" onDismiss={onClose}>
      <header className="modal-head">
        <div>
          <p className="modal-kicker">What's new</p>
          <h2 id="changelog-title">{`Tessel ${entry ? entry.version : installedVersion}`.trim()}</h2>
          {date && <p>{date}</p>}
        </div>
        <button className="text-button" onClick={onClose} type="button">
          Close
        </button>
      </header>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a text that scrolls must be reached by the keyboard. */}
      <div aria-busy={isLoading} className="modal-body" tabIndex={0}>
        {isLoading && <p>Loading…</p>}
        {!isLoading && !entry?.notes.length && <p>No changelog available for this build.</p>}
        {!isLoading && entry && entry.notes.length > 0 && (
          <ul>
            {entry.notes.map((note) => (
              <li key={note}>{note}</li>
            ))}
          </ul>
        )}
      </div>
    </ModalDialog>
  );
}
