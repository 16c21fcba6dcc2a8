import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import * as identity from './identity.mjs';

test('what is installed and stored already still knows this product', () => {
  // Whoever gives it another name everywhere at once would change the old ones here, too, but not their digests.
  const digests = Object.fromEntries(
    Object.entries(identity).map(([name, value]) => [
      name,
      createHash('sha256').update(value).digest('hex').slice(0, 8),
    ]),
  );
  expect(digests, 'docs/packing.md says why these names stay as they are').toMatchObject({
    DATA_FOLDER: '51d097dc',
    STORAGE_NAME: 'c4bd0dd5',
    APP_USER_MODEL_ID: '4a8a92d2',
    SIGNING_DOMAIN_PREFIX: 'bf62a26d',
    TRUST_MARKER: '9315d858',
    TRIAL_ARGUMENT: '144f0b08',
    PAGE_HOST: 'a126d7ad',
  });
});
