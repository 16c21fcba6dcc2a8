import { join, resolve } from 'node:path';
import { STORAGE_NAME } from '#identity';
import {
  createDesktopLegalAcceptanceStatus,
  createDesktopLegalDocument,
  DESKTOP_LEGAL_TERMS_VERSION,
  type DesktopLegalAcceptanceStatus,
  type DesktopLegalDocument,
} from '#shared';
import type { Application } from '#shell';
import { readFirstExistingText } from '../life/shippedText';
import { createStoredRecord } from '../life/storedRecord';

const EULA_FILE_NAME = 'EULA.txt';
const TERMS_SUMMARY_FILE_NAME = 'TERMS_AT_A_GLANCE.txt';
const ACCEPTANCE_STORAGE_DIR = `${STORAGE_NAME}-legal`;
const ACCEPTANCE_STORAGE_FILE = 'terms-acceptance-v1.json';

const MAX_DOCUMENT_BYTES = 131_072;

/** The terms that ship with the application, and the record of who has accepted them on this device. */
export interface DesktopLegalRuntime {
  getDocument(): Promise<DesktopLegalDocument>;
  getAcceptanceStatus(): Promise<DesktopLegalAcceptanceStatus>;
  /** Accepts only the current version, and only while it can be read. */
  acceptTerms(termsVersion: unknown): Promise<DesktopLegalAcceptanceStatus>;
  /** Settles once the current terms are accepted, be it now or at an earlier start. */
  whenAccepted(): Promise<void>;
}

interface DesktopLegalRuntimeOptions {
  readonly app: Pick<Application, 'getAppPath' | 'getPath'>;
  readonly documentPath?: string;
  readonly summaryPath?: string;
  readonly acceptanceFilePath?: string;
  now?(): Date;
}

function resolveDesktopLegalDocumentCandidates(
  app: Pick<Application, 'getAppPath'>,
  fileName: string,
): string[] {
  const folder = app.getAppPath();
  if (!folder) return [];
  return [
    join(folder, 'desktop/legal/documents', fileName),
    join(folder, fileName),
    resolve(folder, '../..', fileName),
  ];
}

export function createDesktopLegalRuntime({
  app,
  documentPath,
  summaryPath,
  acceptanceFilePath = join(app.getPath('userData'), ACCEPTANCE_STORAGE_DIR, ACCEPTANCE_STORAGE_FILE),
  now = () => new Date(),
}: DesktopLegalRuntimeOptions): DesktopLegalRuntime {
  const places = (path: string | undefined, fileName: string) =>
    path === undefined ? resolveDesktopLegalDocumentCandidates(app, fileName) : [path];
  const documentPaths = places(documentPath, EULA_FILE_NAME);
  const summaryPaths = places(summaryPath, TERMS_SUMMARY_FILE_NAME);
  const acceptance = createStoredRecord(acceptanceFilePath);
  let letBegin = () => {};
  const accepted = new Promise<void>((resolve) => (letBegin = resolve));

  async function getDocument() {
    const [agreement, summary] = await Promise.all([
      readFirstExistingText(documentPaths, 'Tessel EULA document was not found.'),
      readFirstExistingText(summaryPaths, 'Tessel terms-at-a-glance document was not found.'),
    ]);
    if (Buffer.byteLength(agreement.text) + Buffer.byteLength(summary.text) > MAX_DOCUMENT_BYTES)
      throw new Error('Tessel legal documents are too large.');
    return createDesktopLegalDocument(agreement.text, summary.text);
  }

  async function getAcceptanceStatus() {
    const { acceptedTermsVersion, acceptedAt } = await acceptance.read();
    const status = createDesktopLegalAcceptanceStatus({
      acceptedTermsVersion: typeof acceptedTermsVersion === 'string' ? acceptedTermsVersion : null,
      acceptedAt: typeof acceptedAt === 'string' ? acceptedAt : null,
    });
    if (status.accepted) letBegin();
    return status;
  }

  return {
    getDocument,
    getAcceptanceStatus,
    async acceptTerms(termsVersion) {
      if (termsVersion !== DESKTOP_LEGAL_TERMS_VERSION)
        return { ...createDesktopLegalAcceptanceStatus(), reason: 'terms-version-mismatch' };
      await getDocument();
      const record = {
        acceptedTermsVersion: DESKTOP_LEGAL_TERMS_VERSION,
        acceptedAt: now().toISOString(),
      };
      await acceptance.write(record);
      letBegin();
      return createDesktopLegalAcceptanceStatus(record);
    },
    whenAccepted() {
      // A record that can't be read is told where people are asked.
      getAcceptanceStatus().catch(() => {});
      return accepted;
    },
  };
}
