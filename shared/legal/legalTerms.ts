// A new edition of the terms is a new version and date here, together with new documents in `desktop/legal/documents/`.
export const DESKTOP_LEGAL_TERMS_VERSION = 'tessel-eula-2026-09-04';
export const DESKTOP_LEGAL_EFFECTIVE_DATE = '2026-09-04';
export const DESKTOP_LEGAL_DOCUMENT_TITLE = 'Tessel End User License Agreement';
export const DESKTOP_LEGAL_SUMMARY_TITLE = 'Tessel Terms at a Glance';

/** The terms as people read them: the agreement that binds, and its summary in plain words. */
export interface DesktopLegalDocument {
  readonly title: string;
  readonly summaryTitle: string;
  readonly termsVersion: string;
  /** A calendar date, YYYY-MM-DD. */
  readonly effectiveDate: string;
  readonly summaryText: string;
  readonly text: string;
}

/** Whether the current terms have been accepted here. An older edition's acceptance isn't told. */
export interface DesktopLegalAcceptanceStatus {
  readonly accepted: boolean;
  readonly termsVersion: string;
  readonly acceptedTermsVersion: string | null;
  readonly acceptedAt: string | null;
  readonly reason?: 'terms-version-mismatch';
}

export function createDesktopLegalDocument(text: string, summaryText = ''): DesktopLegalDocument {
  return {
    title: DESKTOP_LEGAL_DOCUMENT_TITLE,
    summaryTitle: DESKTOP_LEGAL_SUMMARY_TITLE,
    termsVersion: DESKTOP_LEGAL_TERMS_VERSION,
    effectiveDate: DESKTOP_LEGAL_EFFECTIVE_DATE,
    summaryText,
    text,
  };
}

export function createDesktopLegalAcceptanceStatus({
  acceptedTermsVersion = null,
  acceptedAt = null,
}: {
  acceptedTermsVersion?: string | null;
  acceptedAt?: string | null;
} = {}): DesktopLegalAcceptanceStatus {
  const accepted = acceptedTermsVersion === DESKTOP_LEGAL_TERMS_VERSION;
  return {
    accepted,
    termsVersion: DESKTOP_LEGAL_TERMS_VERSION,
    acceptedTermsVersion: accepted ? acceptedTermsVersion : null,
    acceptedAt: accepted ? acceptedAt : null,
  };
}
