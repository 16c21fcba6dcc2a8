import type { PageContract } from '../pageContract';
import type { DesktopLegalAcceptanceStatus, DesktopLegalDocument } from './legalTerms';

export interface LegalOperations {
  getDocument(): Promise<DesktopLegalDocument>;
  getAcceptanceStatus(): Promise<DesktopLegalAcceptanceStatus>;
  /** Takes the version that people have read, so that nobody accepts another one. */
  acceptTerms(termsVersion: string): Promise<DesktopLegalAcceptanceStatus>;
  /** Ends the application. */
  decline(): Promise<void>;
  /** The menu asks to show the terms. */
  subscribeOpenPanel(listener: (request: object) => void): () => void;
}

export const LEGAL: PageContract<LegalOperations> = {
  getDocument: { asks: 'tessel:legal:get-document' },
  getAcceptanceStatus: { asks: 'tessel:legal:get-acceptance-status' },
  acceptTerms: { asks: 'tessel:legal:accept-terms' },
  decline: { asks: 'tessel:legal:decline' },
  subscribeOpenPanel: { hears: 'tessel:legal:open-panel' },
};
