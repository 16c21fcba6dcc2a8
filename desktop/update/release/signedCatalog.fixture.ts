import { generateKeyPairSync, type KeyObject } from 'node:crypto';
import { describeRelease, type ReleaseFacts } from './releaseMaker';

// A maker of releases for tests, with a key of its own for each run.

interface Maker {
  readonly publicKey: string;
  readonly privateKey: KeyObject;
}

export function createMaker(): Maker {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519');
  return { publicKey: publicKey.export({ type: 'spki', format: 'pem' }).toString(), privateKey };
}

/** A release that says what it must; the rest is made up. */
export const createRelease = (facts: Pick<ReleaseFacts, 'version' | 'buildId'> & Partial<ReleaseFacts>) =>
  describeRelease({
    gitSha: 'b'.repeat(40),
    installer: Buffer.from(`installer of ${facts.version}`),
    releaseDate: '2026-05-01T00:00:00.000Z',
    releaseNotes: ['Brighter caustics.'],
    ...facts,
  });
