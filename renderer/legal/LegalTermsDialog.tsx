import { useEffect, useRef, useState } from 'react';
import type { DesktopLegalAcceptanceStatus } from '#shared';
import { OpenLegalTerms } from './OpenLegalTerms';

interface LegalTermsDialogProps {
  /** Raised by whoever wants the terms shown. */
  readonly openRequestKey?: number;
  /** Raised by whoever needs them accepted. */
  readonly acceptanceRequestKey?: number;
  readonly acceptanceDescription?: string;
  /** Whether people may go on without accepting. */
  readonly acceptanceDismissible?: boolean;
  readonly onAccepted?: (status: DesktopLegalAcceptanceStatus) => void;
  readonly onDismissAcceptance?: () => void;
}

/** One time that the terms are open; each begins anew. */
interface Opening {
  readonly asksAcceptance: boolean;
  readonly id: number;
}

/** The terms, to be read or to be accepted. Shows nothing until a caller or the menu asks for it. */
export function LegalTermsDialog({
  openRequestKey = 0,
  acceptanceRequestKey = 0,
  acceptanceDescription = "Accept Tessel's terms to continue.",
  acceptanceDismissible = true,
  onAccepted,
  onDismissAcceptance,
}: LegalTermsDialogProps) {
  const [opening, setOpening] = useState<Opening | null>(null);
  const open = (asksAcceptance: boolean) =>
    setOpening((current) =>
      // Whoever has to accept reads the terms already, and must not get around it by the menu.
      current?.asksAcceptance && !acceptanceDismissible
        ? current
        : { asksAcceptance, id: (current?.id ?? 0) + 1 },
    );
  useRequests(acceptanceRequestKey, () => open(true));
  useRequests(openRequestKey, () => open(false));

  const openFromMenu = useRef(open);
  openFromMenu.current = open;
  useEffect(() => globalThis.desktopApi?.legal.subscribeOpenPanel(() => openFromMenu.current(false)), []);

  if (!opening) return null;
  return (
    <OpenLegalTerms
      acceptance={
        opening.asksAcceptance
          ? { description: acceptanceDescription, isDismissible: acceptanceDismissible }
          : null
      }
      key={opening.id}
      onAccepted={(status) => {
        setOpening(null);
        onAccepted?.(status);
      }}
      onClose={() => {
        if (opening.asksAcceptance) onDismissAcceptance?.();
        setOpening(null);
      }}
    />
  );
}

/** Answers each raised key once. */
function useRequests(key: number, onRequest: () => void) {
  const latest = useRef(onRequest);
  latest.current = onRequest;
  const handled = useRef(0);
  useEffect(() => {
    if (key <= 0 || key === handled.current) return;
    handled.current = key;
    latest.current();
  }, [key]);
}
