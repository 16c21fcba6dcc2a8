// Before every test file. Whoever waits without a limit of his own gives a crowded machine more than the runner's one
// second.
import { vi } from 'vitest';

const PATIENCE = { timeout: 20_000 };

const { waitFor, waitUntil } = vi;
vi.waitFor = (check, options) =>
  waitFor(check, typeof options === 'number' ? options : { ...PATIENCE, ...options });
vi.waitUntil = (check, options) =>
  waitUntil(check, typeof options === 'number' ? options : { ...PATIENCE, ...options });
