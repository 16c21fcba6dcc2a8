import { describe, expect, test } from 'vitest';
import { KEY_ID } from '../releaseSettings';
import { canonicalDocumentBytes, parseMetadataDocument } from './metadataDocument';
import { metadataPayloadHash, verifyMetadata } from './metadataSignatures';
import { validateNativeIndex, validateNativePage } from './nativeCatalog';
import { validateFeed, validateNativeTarget } from './nativeTarget';
import { createSignedCatalog, sealTarget, signDocument } from './releaseMaker';
import { createMaker, createRelease } from './signedCatalog.fixture';

const reasonOf = (work: () => unknown) => {
  try {
    work();
    return null;
  } catch (error) {
    expect(error).toMatchObject({ code: 'release-metadata-invalid' });
    return (error as Error).message.replace('Invalid release metadata: ', '');
  }
};
const nest = (depth: number, inner: string) => '['.repeat(depth) + inner + ']'.repeat(depth);

describe('the reader of release metadata', () => {
  test.each([
    ['', 'JSON byte limit exceeded'],
    ['{"a":1,"\\u0061":2}', 'duplicate JSON object key'],
    ['["\\ud800"]', 'unpaired Unicode surrogate'],
    ['\ud800', 'unpaired Unicode surrogate'],
    ['[1e400]', 'nonfinite number'],
    ['[01]', 'expected JSON separator'],
    ['01', 'trailing JSON input'],
    ['[1,]', 'invalid JSON value'],
    ['{"a":1,}', 'expected JSON string'],
    ['{"a" 1}', 'expected JSON colon'],
    ['[1', 'expected JSON separator'],
    ['[1,', 'unterminated JSON container'],
    ['["a', 'unterminated JSON string'],
    ['["\\x"]', 'invalid JSON syntax'],
    ['1 2', 'trailing JSON input'],
    [nest(65, '1'), 'JSON nesting limit exceeded'],
    [new Uint8Array([0x22, 0xff, 0x22]), 'invalid UTF-8'],
    [{}, 'expected JSON wire bytes'],
  ])('refuses %j', (input, reason) => {
    expect(reasonOf(() => parseMetadataDocument(input))).toBe(reason);
  });

  test('reads what is on the edge of its rules', () => {
    for (const text of [nest(64, '1'), nest(65, ''), '\ufeff {"__proto__":[]}\n'])
      expect(parseMetadataDocument(Buffer.from(text))).toEqual(JSON.parse(text.replace('\ufeff', '')));
    expect(reasonOf(() => parseMetadataDocument('[12]', { maxBytes: 4 }))).toBeNull();
    expect(reasonOf(() => parseMetadataDocument('[123]', { maxBytes: 4 }))).toBe('JSON byte limit exceeded');
  });

  test('writes plain data in one way, and nothing else', () => {
    const shared = { é: 1e21, b: [null, -0, '\u2028"'], A: 'ü' };
    expect(canonicalDocumentBytes([shared, shared]).toString()).toBe(
      `[${Array(2).fill('{"A":"ü","b":[null,0,"\u2028\\""],"é":1e+21}').join()}]`,
    );
    const cyclic: unknown[] = [];
    cyclic.push(cyclic);
    const computed = Object.defineProperty({}, 'a', { get: () => 1, enumerable: true });
    for (const [value, reason] of [
      [cyclic, 'cyclic JSON data'],
      [new Date(), 'expected plain JSON data'],
      [undefined, 'expected plain JSON data'],
      [new Array(2), 'sparse or extended JSON array'],
      [Object.assign(new Array(2), { 0: 1, more: 1 }), 'sparse JSON array'],
      [{ [Symbol('a')]: 1 }, 'symbol JSON property'],
      [computed, 'expected enumerable JSON data property'],
    ])
      expect(reasonOf(() => canonicalDocumentBytes(value))).toBe(reason);
  });
});

describe('the proof of a document', () => {
  const maker = createMaker();
  const document = { b: [1, 2], a: { c: 'd' } };
  const signed = signDocument(maker, document);
  const keys = { [KEY_ID]: maker.publicKey };

  test('holds for a trusted key, whoever else has signed', () => {
    const stranger = signDocument(createMaker(), document, 'stranger').signatures[0]!;
    const proof = verifyMetadata({ ...signed, signatures: [stranger, ...signed.signatures] }, keys);
    expect(proof).toMatchObject({
      document,
      validSignerIds: [KEY_ID],
      unsignedPayloadSha256: metadataPayloadHash(document),
    });
    expect(reasonOf(() => verifyMetadata({ ...signed, signatures: [stranger] }, keys))).toBe(
      'no valid trusted signature',
    );
    expect(metadataPayloadHash({ a: { c: 'd' }, b: [2, 1] })).not.toBe(metadataPayloadHash(document));
  });

  test('fails for one that was altered, or signed in another form', () => {
    const [signature] = signed.signatures;
    const last = signature!.value.at(-1)!;
    const spareBits = signature!.value.slice(0, -1) + { A: 'B', Q: 'R', g: 'h', w: 'x' }[last];
    for (const [change, reason] of [
      [{ b: [1, 3] }, 'no valid trusted signature'],
      [{ signatures: [] }, 'invalid signer set'],
      [{ signatures: [signature, signature] }, 'duplicate signer ID'],
      [{ signatures: [{ ...signature, value: spareBits }] }, 'invalid signature size or encoding'],
      [{ signatures: [{ ...signature, algorithm: 'none' }] }, 'unsupported signature format'],
      [{ signatures: [{ ...signature, kid: '' }] }, 'invalid signer ID'],
    ] as const)
      expect(reasonOf(() => verifyMetadata({ ...signed, ...change }, keys))).toBe(reason);
    expect(reasonOf(() => verifyMetadata(signed, {}))).toBe('no trusted release metadata key');
    expect(reasonOf(() => verifyMetadata(signed, { [KEY_ID]: 'nothing' }))).toBe(
      'expected public metadata key',
    );
    expect(reasonOf(() => verifyMetadata(document, keys))).toBe('missing signatures');
  });
});

describe('the documents of a catalog', () => {
  const { release, target } = createRelease({ version: '1.7.0', buildId: '52.1' });
  const unsigned = { requireSignatures: false };
  const page = { schemaVersion: 1, catalogId: 'stable/linux/x64', releases: [release] };
  const { index } = createSignedCatalog(createMaker(), { releases: [[release]] });
  const withRelease = (change: object) => ({ ...page, releases: [{ ...release, ...change }] });
  const withTarget = (change: object) => withRelease({ nativeUpdate: sealTarget({ ...target, ...change }) });
  const [artifact] = release.artifacts;

  test('are accepted when whole', () => {
    expect(validateNativeIndex(index)).toBe(index);
    expect(validateNativePage(page, unsigned)).toBe(page);
    expect(validateNativePage(withRelease({ releaseNotes: [] }), unsigned)).toBeTruthy();
    const { nativeUpdate: _, provenance: __, ...manual } = release;
    expect(validateNativePage({ ...page, releases: [manual] }, unsigned)).toBeTruthy();
    expect(validateNativeTarget(Object.fromEntries(Object.entries(target).reverse()))).toEqual(target);
  });

  test.each([
    [{ more: 1 }, 'missing or unknown schema field'],
    [{ schemaVersion: 2 }, 'unsupported index schema'],
    [{ qualificationSession: 'a'.repeat(32) }, 'wrong catalog qualification session'],
    [{ catalogId: 'beta/linux/x64' }, 'wrong catalog ID'],
    [{ catalogId: 'stable/linux/arm64' }, 'unsupported catalog ID'],
    [{ revision: 0 }, 'invalid catalog revision'],
    [{ issuedAt: '2026-05-01T00:00:00Z' }, 'invalid canonical ISO timestamp'],
    [{ issuedAt: '2026-05-01T00:00:00.000Z' }, 'index expiry must be exactly 24 hours after issuance'],
    [{ pages: [...index.pages, ...index.pages] }, 'duplicate page address'],
    [{ pages: [{ ...index.pages[0], url: `${index.pages[0]!.url}?a` }] }, 'untrusted or noncanonical URL'],
    [{ pages: [{ ...index.pages[0], size: 524_289 }] }, 'page byte limit exceeded'],
    [{ disabledNativeTargetIds: ['all'] }, 'invalid disabled target IDs'],
  ])('an index with %j is refused', (change, reason) => {
    const catalogId = 'stable/linux/x64';
    expect(reasonOf(() => validateNativeIndex({ ...index, ...change }, { catalogId }))).toBe(reason);
  });

  test.each([
    [{ ...page, releases: [] }, 'invalid release list'],
    [{ ...page, releases: [release, release] }, 'duplicate release version'],
    [withRelease({ version: '1.7.0-01' }), 'noncanonical prerelease'],
    [withRelease({ version: '1.7' }), 'invalid version'],
    [withRelease({ artifacts: [] }), 'missing manual artifacts'],
    [withRelease({ artifacts: [{ ...artifact, type: 'deb' }] }), 'invalid manual artifact path'],
    [withRelease({ provenance: { gitSha: 'x', buildId: '52.1' } }), 'invalid release provenance'],
    [
      withRelease({ provenance: { ...release.provenance, buildId: '52.2' } }),
      'native target release identity mismatch',
    ],
    [
      withTarget({ feedUrl: target.feedUrl.replace('52.1', '01.2') }),
      'feed must use an immutable candidate ID',
    ],
    [withTarget({ architecture: 'arm64' }), 'wrong native platform or architecture'],
    [
      withTarget({ artifact: { ...target.artifact, url: target.artifact.url.replace('Tessel-', 'a/') } }),
      'wrong native artifact location or type',
    ],
    [withTarget({ artifact: { ...target.artifact, sha512: 'AAAA' } }), 'invalid artifact SHA-512'],
    [
      withRelease({ nativeUpdate: { ...target, targetId: `sha256-${'0'.repeat(64)}` } }),
      'native descriptor digest mismatch',
    ],
  ])('a page is refused: %#, %s', (changed, reason) => {
    expect(reasonOf(() => validateNativePage(changed, unsigned))).toBe(reason);
  });

  test('a feed has to describe the target', () => {
    const { version, platform, architecture, artifact: file } = target;
    const feed = { version, platform, architecture, releaseDate: release.releaseDate, files: [file] };
    const byName = { ...feed, files: [{ ...file, url: file.url.split('/').at(-1) }] };
    expect(validateFeed(byName, target)).toBe(byName);
    for (const changed of [
      { ...feed, version: '1.7.1' },
      { ...feed, files: [file, file] },
      { ...feed, files: [{ ...file, size: 1 }] },
      { ...feed, files: [{ ...file, url: 'Other.AppImage' }] },
      null,
    ])
      expect(() => validateFeed(changed, target)).toThrow('update-feed-mismatch');
  });
});
