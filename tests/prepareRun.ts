// Once before all window tests: what they need is installed, and the application is built as it stands.
import { build } from '../tools/build.mjs';
import { ensureWindowTools } from '../tools/prepare.mjs';

export async function setup() {
  ensureWindowTools();
  process.env.TESSEL_TEST_BUILD = await build({ withTests: true });
}
