/*
 * Runs the release catalog against signed documents held in memory, with the network, the clock
 * and the trust store replaced. `openCatalog` builds a new catalog for each case and records its
 * requests and the revisions it commits. Most tests start from a valid signed catalog, change one
 * thing and expect one failure code. The refusal and clock tests also expect that no revision was
 * committed.
 */
import { describe, expect, test } from 'vitest';
import { KEY_ID } from '../releaseSettings';
import { type DesktopUpdateQualification, validateDesktopUpdateQualification } from './qualification';
import { createDesktopUpdateCatalog } from './releaseCatalog';
import { createSignedCatalog, signDocument } from './releaseMaker';
import { createMaker, createRelease } from './signedCatalog.fixture';
import type { DesktopUpdateTrustStore } from './trustStore';

/**
 * Shared by the tests: `openCatalog` trusts this maker's public key, so documents signed by
 * another `createMaker()` count as forged.
 */
const maker = createMaker();
const { release } = createRelease({ version: '1.7.0', buildId: '52.1' });
const newer = createRelease({ version: '1.8.0', buildId: '53.1' }).release;

/** A catalog whose server answers with these files, or in its own way. */
function openCatalog(
  files: ReadonlyMap<string, Buffer>,
  {
    now = Date.now,
    answer = null as typeof fetch | null,
    qualification = null as DesktopUpdateQualification | null,
  } = {},
) {
  const commits: number[] = [];
  const requests: string[] = [];
  // Remembers nothing between calls: `load` reports no known catalogs, and `commitCatalog` just
  // notes the revision so that tests can see whether and when it was reached.
  const trustStore: DesktopUpdateTrustStore = {
    load: async () => ({ schemaVersion: 1, catalogs: {} }),
    async commitCatalog(_, { revision }) {
      commits.push(revision);
      return { schemaVersion: 1, catalogs: {} };
    },
  };
  // The 200 ms limit keeps the case of the hanging server short.
  const catalog = createDesktopUpdateCatalog({
    catalogId: 'stable/linux/x64',
    trustStore,
    trustedKeys: { [KEY_ID]: maker.publicKey },
    timeoutMs: 200,
    qualification,
    now,
    async requestFetch(address, options) {
      // Noted before the answer is chosen, so failed requests count too.
      requests.push(String(address));
      if (answer) return answer(address, options);
      const body = files.get(String(address));
      // An address without a file gives a 404, which the catalog is expected to report as
      // `release-metadata-fetch-failed`.
      return body ? new Response(new Uint8Array(body)) : new Response('', { status: 404 });
    },
  });
  return { ...catalog, commits, requests };
}

describe('the release catalog', () => {
  test('gathers the releases of all pages, and is read again without a request', async () => {
    // Two pages with one release each, so that the result has to be put together from both.
    const { files } = createSignedCatalog(maker, { releases: [[newer], [release]], revision: 7 });
    const catalog = openCatalog(files);
    expect(catalog.getCached()).toBeNull();
    const found = await catalog.check();
    expect(found.releases.map(({ version }) => version)).toEqual(['1.8.0', '1.7.0']);
    expect(found.releases[0]).toMatchObject({ publishedAt: newer.releaseDate });
    expect(found).toMatchObject({ authorization: { revision: 7 }, validSignerIds: [KEY_ID] });
    // `toBe` asks for the very same object, not an equal one.
    expect(catalog.getCached()).toBe(found);
    expect(catalog.commits).toEqual([7]);
    // One request for the index and two for the pages; `getCached` above has added none.
    expect(catalog.requests).toHaveLength(3);
    // An index without pages is a valid answer and gives an empty list, not a failure.
    expect((await openCatalog(createSignedCatalog(maker, { releases: [] }).files).check()).releases).toEqual(
      [],
    );
  });

  test('refuses what was not signed like this, and keeps what it had', async () => {
    const { files, index, indexUrl } = createSignedCatalog(maker, { releases: [[release]] });
    const pageUrl = index.pages[0]!.url;
    const page = files.get(pageUrl)!;
    // Copies the map, so a replaced file doesn't carry over into the next case. Buffers are served
    // byte for byte, anything else as JSON.
    const withFile = (address: string, content: unknown) =>
      new Map([
        ...files,
        [address, Buffer.isBuffer(content) ? content : Buffer.from(JSON.stringify(content))],
      ]);
    // Changes one letter and keeps the length, so the page's size still fits the index and its
    // digest has to reveal the change.
    const flipped = Buffer.from(page.toString().replace('Brighter', 'Brightex'));
    // Well formed and correctly signed, but by a key that the catalog doesn't trust.
    const forged = signDocument(createMaker(), { ...index, revision: 9 });
    // The first case changes the revision under the old signature. The blank buffer is one byte
    // more than 512 KiB. A space after the page leaves its JSON equal but not its bytes. The
    // two-page case lists 1.7.0 in both pages. An index issued 86_400_000 ms ago has just reached
    // its expiry, and the last one lies 400 seconds ahead.
    for (const [served, code] of [
      [withFile(indexUrl, { ...index, revision: 9 }), 'release-metadata-invalid'],
      [withFile(indexUrl, forged), 'release-metadata-invalid'],
      [withFile(indexUrl, Buffer.alloc(524_289, ' ')), 'release-metadata-too-large'],
      [withFile(pageUrl, flipped), 'release-catalog-page-mismatch'],
      [withFile(pageUrl, Buffer.concat([page, Buffer.from(' ')])), 'release-catalog-page-mismatch'],
      [new Map([[indexUrl, files.get(indexUrl)!]]), 'release-metadata-fetch-failed'],
      [
        createSignedCatalog(maker, { releases: [[release], [release, newer]] }).files,
        'release-catalog-ambiguous',
      ],
      [
        createSignedCatalog(maker, { releases: [], issuedAtMs: Date.now() - 86_400_000 }).files,
        'release-index-expired',
      ],
      [
        createSignedCatalog(maker, { releases: [], issuedAtMs: Date.now() + 400_000 }).files,
        'release-index-issued-in-future',
      ],
    ] as const) {
      const catalog = openCatalog(served);
      // The code is also given as the message, so a failure names its case in the table.
      await expect(catalog.check(), code).rejects.toMatchObject({ code });
      // A refused document must leave no trace: its revision is not committed and nothing is
      // cached.
      expect(catalog).toMatchObject({ commits: [] });
      expect(catalog.getCached()).toBeNull();
    }
  });

  test('gives up on a server that hangs, never ends or sends elsewhere, and when it is told to', async () => {
    // Never settles and ignores the abort signal, so the catalog has to stop waiting by its own
    // timer.
    const hang = () => new Promise<Response>(() => {});
    // Adds 64 KiB on each pull and never closes, so the limit has to be applied while reading;
    // waiting for the whole body would end in another code.
    const endless = async () =>
      new Response(new ReadableStream({ pull: (to) => to.enqueue(new Uint8Array(65_536)) }));
    // `redirected` is a read-only getter, false on a response built by hand, so it is redefined on
    // this one object.
    const elsewhere = async () => Object.defineProperty(new Response('{}'), 'redirected', { value: true });
    for (const [answer, code] of [
      [hang, 'release-metadata-timeout'],
      [endless, 'release-metadata-too-large'],
      [elsewhere, 'release-metadata-fetch-failed'],
      [() => Promise.reject(new TypeError('fetch failed')), 'release-metadata-fetch-failed'],
    ] as const)
      await expect(openCatalog(new Map(), { answer }).check()).rejects.toMatchObject({ code });
    const controller = new AbortController();
    const check = openCatalog(new Map(), { answer: hang }).check({ signal: controller.signal });
    // Waits for a later turn of the event loop, so the abort meets a check that is already under
    // way instead of a signal that was aborted from the start.
    setImmediate(() => controller.abort());
    await expect(check).rejects.toMatchObject({ code: 'release-metadata-cancelled' });
  });

  test('asks the clock again after its pages have come', async () => {
    const issuedAtMs = Date.now();
    const { files } = createSignedCatalog(maker, { releases: [[release]], issuedAtMs });
    // The first reading finds the index just issued. The second is exactly 24 hours later, which
    // shows that the moment of expiry itself counts as expired.
    const times = [issuedAtMs, issuedAtMs + 86_400_000];
    // Each reading uses up one entry; a third would give `undefined`.
    const catalog = openCatalog(files, { now: () => times.shift()! });
    await expect(catalog.check()).rejects.toMatchObject({ code: 'release-index-expired' });
    // The second reading has to come before the commit, or revision and expired index would be
    // stored together.
    expect(catalog.commits).toEqual([]);
  });

  test('looks into a private index only where the build says, and only for that one', async () => {
    const session = 'a'.repeat(32);
    const { index, indexUrl, files } = createSignedCatalog(maker, { releases: [[release]] });
    // Replaces the first `/desktop/` only, which gives the address that the qualification check
    // builds from session and catalog.
    const privateUrl = indexUrl.replace('/desktop/', `/desktop/qualification/${session}/`);
    const value = { session, indexUrl: privateUrl, sourceVersion: '1.6.1' };
    const qualification = validateDesktopUpdateQualification(value, { catalogId: 'stable/linux/x64' });
    const { signatures: _, ...unsigned } = index;
    // The session is covered by the signature, so the index is signed anew after the member is
    // added.
    const bound = signDocument(maker, { ...unsigned, qualificationSession: session });
    // Only the index lies at the private address; its pages are still served from their ordinary
    // ones.
    const serve = (document: object) =>
      new Map([...files, [privateUrl, Buffer.from(JSON.stringify(document))]]);
    expect((await openCatalog(serve(bound), { qualification }).check()).releases).toHaveLength(1);
    const invalid = { code: 'release-metadata-invalid' };
    // The unbound index carries a valid signature but no session, so a reader bound to one refuses
    // it. The next case is the reverse: a bound index at the public address, read without a
    // qualification.
    await expect(openCatalog(serve(index), { qualification }).check()).rejects.toMatchObject(invalid);
    await expect(
      openCatalog(new Map([[indexUrl, serve(bound).get(privateUrl)!]])).check(),
    ).rejects.toMatchObject(invalid);
    // Each change breaks one rule. `A` is neither lower-case hex nor 32 characters long, and `01`
    // is a number with a leading zero. `1.6.1-rc.1` is a prerelease and so belongs to beta, which
    // leaves no address for the stable catalog asked for. The last case gives the public index
    // address.
    for (const [change, message] of [
      [{ session: 'A' }, 'invalid-update-qualification'],
      [{ more: 1 }, 'invalid-update-qualification'],
      [{ sourceVersion: '1.6.1-01' }, 'invalid-update-qualification-version'],
      [{ sourceVersion: '1.6.1-rc.1' }, 'invalid-update-qualification-index'],
      [{ indexUrl }, 'invalid-update-qualification-index'],
    ] as const)
      expect(() => validateDesktopUpdateQualification({ ...value, ...change })).toThrow(new Error(message));
  });
});
