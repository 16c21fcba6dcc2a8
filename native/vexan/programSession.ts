import { randomUUID } from 'node:crypto';
import { open } from 'node:fs/promises';
import type {
  ConsumerRole,
  ProgramFrame,
  ProgramFrameSubmission,
  ProgramSession,
  ProgramSessionOptions,
  SubmissionOutcome,
} from './contract';
import { createImageConsumer, type FedImageConsumer } from './imageConsumer';
import { createPublication } from './publication';
import { rememberSession } from './sessionDetails';

/** Reads a whole texture: its handle is the path of a file of BGRA rows from the top. */
async function readTexture(handle: Uint8Array, pixels: Uint8Array): Promise<void> {
  const file = await open(Buffer.from(handle).toString());
  try {
    const { bytesRead } = await file.read(pixels, 0, pixels.length, 0);
    if (bytesRead < pixels.length) throw new Error('The texture is smaller than its frame.');
  } finally {
    await file.close();
  }
  const texels = new Uint32Array(pixels.buffer, pixels.byteOffset, pixels.length / 4);
  for (let index = 0; index < texels.length; index++) texels[index]! |= 0xff000000;
}

export async function createProgramSession(options: ProgramSessionOptions): Promise<ProgramSession> {
  const identity = { sessionId: randomUUID(), producerEpoch: '1' };
  const publication = createPublication(options);
  const consumers: Readonly<Record<ConsumerRole, FedImageConsumer>> = {
    monitor: createImageConsumer(identity, options.consumers.monitor),
    display: createImageConsumer(identity, options.consumers.display),
  };
  const benchmark = { frames: 0, totalMs: 0 };
  let pixels = new Uint8Array();
  let resourceEpoch = 0;
  let frameSequence = 0;
  let size = { width: 0, height: 0 };
  let submitting: Promise<unknown> | null = null;
  let disposal: Promise<void> | null = null;

  async function take(submission: ProgramFrameSubmission): Promise<SubmissionOutcome> {
    const startedAt = performance.now();
    const { width, height } = submission.size;
    if (width !== size.width || height !== size.height) {
      pixels = new Uint8Array(width * height * 4);
      size = { width, height };
      resourceEpoch += 1;
    }
    await readTexture(submission.handle, pixels);
    frameSequence += 1;
    const program: ProgramFrame = Object.freeze({
      version: 1,
      ...identity,
      resourceEpoch: String(resourceEpoch),
      frameSequence: String(frameSequence),
      width,
      height,
      format: 'bgra8unorm',
      primaries: 'srgb',
      transfer: 'srgb',
      alpha: 'opaque',
      origin: 'top-left',
      captureTimeNs: submission.captureTimeNs,
      provenance: null,
    });
    options.onProgramCompleted(program, submission.submissionId);
    const [published] = await Promise.all([
      publication.publish(program, pixels),
      consumers.display.offer(program, pixels),
      consumers.monitor.offer(program, pixels),
    ]);
    benchmark.frames += 1;
    benchmark.totalMs += performance.now() - startedAt;
    return { program: { state: 'completed' }, publication: published };
  }

  async function submitFrame(submission: ProgramFrameSubmission): Promise<SubmissionOutcome> {
    const { revision, attachmentEpoch } = publication.getStatus();
    const unpublished = { state: 'off', reason: null, attachmentEpoch, revision } as const;
    const reason = disposal ? 'The session has ended.' : submitting ? 'Another frame is on its way.' : null;
    if (reason) return { program: { state: 'dropped', reason }, publication: unpublished };
    const taken = take(submission).catch(
      (error: Error): SubmissionOutcome => ({
        program: { state: 'failed', error: { message: error.message } },
        publication: unpublished,
      }),
    );
    submitting = taken;
    const outcome = await taken;
    submitting = null;
    return outcome;
  }

  async function end() {
    await submitting;
    await publication.close();
    await Promise.all([consumers.monitor.stop(), consumers.display.stop()]);
  }

  const session: ProgramSession = {
    ...identity,
    setPublication: publication.set,
    waitForPublication: publication.wait,
    getStatus: () => ({ publication: publication.getStatus() }),
    isPublicationAttached(attachmentEpoch, revision) {
      const status = publication.getStatus();
      return (
        status.state === 'attached' &&
        status.attachmentEpoch === attachmentEpoch &&
        status.revision === revision
      );
    },
    submitFrame,
    imageConsumer: (role) => consumers[role],
    getStats: () => ({ native: { benchmark: { ...benchmark } } }),
    dispose() {
      disposal ??= end();
      return disposal;
    },
  };
  rememberSession(session, {
    readClientHandle: () => publication.getStatus().identity,
    resetTimings: () => void Object.assign(benchmark, { frames: 0, totalMs: 0 }),
  });
  return session;
}
