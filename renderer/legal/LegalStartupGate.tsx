/*
 * Holds back its children until the desktop side reports accepted terms or the user accepts them
 * in the dialog.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { invokeWithMissingIpcHandlerRetry } from '../page/invokeWithMissingIpcHandlerRetry';
import { LegalTermsDialog } from './LegalTermsDialog';

/** Nothing of the application exists before its terms are accepted: no sound, no picture, no state. */
export function LegalStartupGate({ children }: { readonly children: ReactNode }) {
  // Entering 'acceptance' raises the dialog's request key from 0 to 1, which opens it.
  const [state, setState] = useState<'checking' | 'acceptance' | 'ready'>('checking');
  useEffect(() => {
    // Keeps a late answer from setting state after unmount.
    let isWanted = true;
    // A failed call, or no desktopApi at all, leaves no status and so leads to 'acceptance', never
    // to 'ready'.
    invokeWithMissingIpcHandlerRetry(() => globalThis.desktopApi?.legal.getAcceptanceStatus())
      .catch(() => null)
      .then((status) => isWanted && setState(status?.accepted ? 'ready' : 'acceptance'));
    return () => {
      isWanted = false;
    };
  }, []);

  if (state === 'ready') return children;
  return (
    <main className="legal-startup">
      {state === 'checking' && <p role="status">Starting Tessel…</p>}
      <LegalTermsDialog
        acceptanceDescription="Accept Tessel's terms to use the desktop app."
        acceptanceDismissible={false}
        acceptanceRequestKey={state === 'acceptance' ? 1 : 0}
        onAccepted={() => setState('ready')}
      />
    </main>
  );
}
