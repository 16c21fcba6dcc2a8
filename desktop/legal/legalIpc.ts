import { LEGAL } from '#shared';
import type { ChannelRegistry } from '#shell';
import { serveContract } from '../rules/serveContract';
import type { DesktopLegalRuntime } from './legalRuntime';

export function installDesktopLegalIpc(
  host: ChannelRegistry,
  { getDocument, getAcceptanceStatus, acceptTerms }: DesktopLegalRuntime,
  { onDecline }: { onDecline(): void },
): void {
  serveContract(host, LEGAL, {
    getDocument,
    getAcceptanceStatus,
    acceptTerms: (_event, termsVersion) => acceptTerms(termsVersion),
    async decline() {
      onDecline();
    },
  });
}
