import type { Entry, findCredentials } from '@napi-rs/keyring';
import { isRecord } from '#engine';
import { SERVICE_NAME } from '../releaseSettings';
import { sessionPattern } from './metadataFields';

/** Under one service there is one secret: what the trust store has accepted last. */
export const ACCOUNT_NAME = 'catalog-replay-v1';

/** A private index has a memory of its own. */
export const credentialService = (session: string | null) =>
  session === null ? SERVICE_NAME : `${SERVICE_NAME}.qualification.${session}`;

function isOwnService(service: unknown): service is string {
  const session = typeof service === 'string' ? service.slice(credentialService('').length) : '';
  return service === SERVICE_NAME || (sessionPattern.test(session) && service === credentialService(session));
}

/** What the main process asks of the trust utility, once. */
export interface ReleaseCredentialRequest {
  readonly service: string;
  readonly account: string;
  readonly operation: 'read' | 'write';
  readonly value?: string;
}

/** The system's credential store. */
interface Keyring {
  readonly Entry: new (
    ...args: ConstructorParameters<typeof Entry>
  ) => Pick<Entry, 'getPassword' | 'setPassword'>;
  readonly findCredentials: typeof findCredentials;
}

/** The longest value that every system's store takes. */
const MAX_VALUE_BYTES = 2560;

/** Reads or writes the one credential, and believes a write only when it has read it back. */
export function performDesktopUpdateCredentialOperation(
  request: unknown,
  { platform = process.platform, keyring }: { readonly platform?: string; readonly keyring: Keyring },
): string | undefined {
  const { service, account, operation, value } = isRecord(request) ? request : {};
  if (
    !isOwnService(service) ||
    account !== ACCOUNT_NAME ||
    (operation !== 'read' && operation !== 'write') ||
    (operation === 'write' && (typeof value !== 'string' || value.length * 2 > MAX_VALUE_BYTES))
  )
    throw new Error('Invalid release credential operation');

  // Any other store would forget the secret with the next start, and confirm it all the same.
  const entry = new keyring.Entry(service, account, { linux: { store: 'secret-service' } });
  function read() {
    if (platform !== 'linux') return entry.getPassword() ?? undefined;
    const found = keyring
      .findCredentials(service as string)
      .filter((credential) => credential.account === account);
    if (found.length > 1) throw new Error('Ambiguous release credential');
    return found[0]?.password;
  }

  const stored = platform === 'linux' || operation === 'read' ? read() : undefined;
  if (operation === 'read') return stored;
  entry.setPassword(value as string);
  if (read() !== value) throw new Error('Release credential write not confirmed');
  return undefined;
}
