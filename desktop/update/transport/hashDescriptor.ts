import { Worker } from 'node:worker_threads';
import { createFailure } from '../codedFailure';

/** Runs in a thread of its own, from this text, so that it needs no file beside the program. */
const HASHING = `
const { createHash } = require('node:crypto');
const { readSync } = require('node:fs');
const { parentPort, workerData: { descriptor, size } } = require('node:worker_threads');
const hash = createHash('sha512');
const block = Buffer.alloc(1048576);
for (let position = 0; position < size; ) {
  const length = readSync(descriptor, block, 0, Math.min(block.length, size - position), position);
  if (length === 0) throw new Error('The file ends too soon.');
  hash.update(block.subarray(0, length));
  position += length;
}
parentPort.postMessage(hash.digest('base64'));
`;

/** The SHA-512 of an open file, in base64. The file stays the caller's, who closes it after this has settled. */
export function hashDescriptor(descriptor: number, size: number, signal?: AbortSignal): Promise<string> {
  return new Promise((resolve, reject) => {
    const worker = new Worker(HASHING, { eval: true, execArgv: [], workerData: { descriptor, size } });
    let digest: unknown;
    let hasFailed = false;
    const stop = () => worker.terminate();
    signal?.addEventListener('abort', stop);
    if (signal?.aborted) stop();
    worker.once('message', (message) => {
      digest = message;
    });
    worker.once('error', () => {
      hasFailed = true;
    });
    worker.once('exit', (code) => {
      signal?.removeEventListener('abort', stop);
      if (signal?.aborted) reject(createFailure('update-transport-obsolete'));
      else if (code !== 0 || hasFailed || typeof digest !== 'string')
        reject(createFailure('update-staged-file-invalid'));
      else resolve(digest);
    });
  });
}
