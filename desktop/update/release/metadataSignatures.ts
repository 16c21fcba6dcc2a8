/*
 * Builds the bytes that release keys sign, checks the form of a document's signature list, and
 * verifies its signatures with Ed25519. The signed bytes leave out the `signatures` member, so
 * adding a signature changes nothing that an earlier one covers. `verifyMetadata` joins the parts:
 * the list is checked for form first, then each entry whose key is known is verified against one
 * shared input. The result is a frozen proof that carries its own copy of the document.
 */
import { createHash, createPublicKey, KeyObject, verify } from 'node:crypto';
import { SIGNING_DOMAIN_PREFIX } from '#identity';
import { SIGNATURE_ALGORITHM } from '../releaseSettings';
import {
  assertJsonData,
  canonicalDocumentBytes,
  deepFreeze,
  isPlainRecord,
  type JsonValue,
  parseMetadataDocument,
  requireValue,
} from './metadataDocument';
import { matches, objectFields, unique } from './metadataFields';

export interface MetadataSignature {
  /** Names the key that signed. */
  readonly kid: string;
  readonly algorithm: string;
  readonly encoding: 'base64url';
  readonly value: string;
}

/** A key as text (SPKI in PEM), or loaded. */
export type TrustedKeys = Readonly<Record<string, string | KeyObject>>;

/** A document that at least one trusted key has signed. */
interface ReleaseMetadataProof {
  readonly document: JsonValue;
  readonly validSignerIds: readonly string[];
  readonly unsignedPayloadSha256: string;
}

/**
 * Gives 64 lower-case hex characters, the form that `digestPattern` accepts and that target IDs
 * carry behind `sha256-`.
 */
export const sha256 = (bytes: string | Uint8Array) => createHash('sha256').update(bytes).digest('hex');

function documentUnsignedBytes(document: unknown) {
  requireValue(isPlainRecord(document), 'expected document object');
  assertJsonData(document);
  // Copies the other members into a new object, so the caller's document keeps its signatures.
  const { signatures: _, ...unsigned } = document;
  return canonicalDocumentBytes(unsigned);
}

export const metadataPayloadHash = (document: unknown) => sha256(documentUnsignedBytes(document));

/** What a key signs: the document without its signatures, by its digest. */
export function signingInput(document: unknown): Buffer {
  // The key signs the domain prefix followed by this 64-byte digest, not the document's text. The
  // SHA-256 from `metadataPayloadHash` covers the same unsigned bytes but is no part of the signed
  // input.
  const digest = createHash('sha512').update(documentUnsignedBytes(document)).digest();
  return Buffer.concat([Buffer.from(SIGNING_DOMAIN_PREFIX), digest]);
}

/** The document's signatures, well formed and each by another key; whether they hold is another question. */
export function signatures(document: unknown, required = true): readonly MetadataSignature[] {
  requireValue(isPlainRecord(document), 'expected document object');
  // An unsigned document passes only when `required` is false. A member that is present must still
  // be a well-formed list, and an empty one is refused in both cases.
  if (!Object.hasOwn(document, 'signatures')) {
    requireValue(!required, 'missing signatures');
    return [];
  }
  const set = document.signatures;
  requireValue(Array.isArray(set) && set.length >= 1 && set.length <= 128, 'invalid signer set');
  for (const entry of set) {
    const { kid, algorithm, encoding, value } = objectFields(entry, [
      'kid',
      'algorithm',
      'encoding',
      'value',
    ]);
    requireValue(matches(/^[A-Za-z0-9][\w.-]{0,127}$/, kid), 'invalid signer ID');
    requireValue(
      algorithm === SIGNATURE_ALGORITHM && encoding === 'base64url',
      'unsupported signature format',
    );
    // An Ed25519 signature has 64 bytes, or 512 bits. At 6 bits a character, that takes 86
    // characters without padding.
    requireValue(matches(/^[\w-]{86}$/, value), 'invalid signature encoding');
    // The 86 characters hold 516 bits, so 4 are left over at the end. Encoding the bytes again
    // refuses text in which those bits are set, which leaves one spelling for each signature.
    const bytes = Buffer.from(value, 'base64url');
    requireValue(
      bytes.length === 64 && bytes.toString('base64url') === value,
      'invalid signature size or encoding',
    );
  }
  // Needs the loop above, which has shown that each entry is an object with a `kid`.
  unique(
    set.map(({ kid }) => kid),
    'signer ID',
  );
  return set;
}

export function publicKey(entry: unknown): KeyObject {
  let key: KeyObject | null = null;
  // A loaded private key is refused here. The PEM header test below does the same for text,
  // because `createPublicKey` would otherwise derive a public key from a private one.
  if (entry instanceof KeyObject) key = entry.type === 'public' ? entry : null;
  else if (typeof entry === 'string' && entry.startsWith('-----BEGIN PUBLIC KEY-----')) {
    try {
      key = createPublicKey(entry);
    } catch {
      // Damaged text is no key.
    }
  }
  requireValue(key, 'expected public metadata key');
  requireValue(key.asymmetricKeyType === 'ed25519', 'trusted key is not Ed25519');
  return key;
}

/** Proves a document by the keys that are trusted; signatures of others neither help nor harm. */
export function verifyMetadata(document: unknown, trustedKeys: TrustedKeys): ReleaseMetadataProof {
  requireValue(
    isPlainRecord(trustedKeys) && Object.keys(trustedKeys).length > 0,
    'no trusted release metadata key',
  );
  const set = signatures(document);
  const input = signingInput(document);
  // `Object.hasOwn` comes first, so a signer ID such as `constructor` can't reach an inherited
  // member. A trusted key that is malformed throws from `publicKey` and refuses the document, even
  // when another signature holds. Ed25519 hashes by itself, hence `null` as the algorithm.
  const validSignerIds = set
    .filter(
      ({ kid, value }) =>
        Object.hasOwn(trustedKeys, kid) &&
        verify(null, input, publicKey(trustedKeys[kid]), Buffer.from(value, 'base64url')),
    )
    .map(({ kid }) => kid);
  requireValue(validSignerIds.length > 0, 'no valid trusted signature');
  // The proof holds a document parsed from canonical bytes instead of the caller's object, so
  // later changes to that object don't reach it.
  return deepFreeze({
    document: parseMetadataDocument(canonicalDocumentBytes(document)),
    validSignerIds,
    unsignedPayloadSha256: metadataPayloadHash(document),
  });
}
