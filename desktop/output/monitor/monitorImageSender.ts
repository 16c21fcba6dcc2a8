/*
 * Takes picture frames from a producer through a check, an import as a shared texture and a send
 * to the page's frame. An admitted frame opens a read in the ledger, which ends when the last
 * reference to the texture is gone and not when the send returns. Frames that are refused,
 * replaced or fully read go back through release. A failed import or send reaches the reconciler
 * if its generation is still current.
 */
import { type ImageLease, type MonitorDelivery, type MonitorImageFrame, normalizeImageLease } from '#shared';
import type { ImportedTexture, SharedTextures } from '#shell';
import type { MonitorConsumer, MonitorHostState, MonitorProducer } from './monitorHostState';
import type { MonitorReconciler } from './monitorReconciler';

/** Sends pictures to the page: one is on its way, the newest waits, and all others go straight back. */
export interface MonitorImageSender<Child> {
  send(from: MonitorProducer<Child>, frame: MonitorImageFrame): void;
  /** Gives back the one that waits. */
  dropHeld(): void;
}

interface MonitorImageSenderOptions<Child> {
  readonly state: MonitorHostState<Child>;
  readonly isWindowVisible: () => boolean;
  readonly sharedTextureApi: SharedTextures | null;
  readonly reconciler: Pick<MonitorReconciler<Child>, 'fail' | 'collect'>;
  readonly release: (to: MonitorProducer<Child>, lease: ImageLease) => void;
  /** A page that is no longer registered reads nothing any more. */
  readonly onReaderGone: (consumer: MonitorConsumer) => void;
}

const COLOR_SPACE = { primaries: 'bt709', transfer: 'srgb', matrix: 'rgb', range: 'full' } as const;

export function createMonitorImageSender<Child>({
  state,
  isWindowVisible,
  sharedTextureApi,
  reconciler,
  release,
  onReaderGone,
}: MonitorImageSenderOptions<Child>): MonitorImageSender<Child> {
  let isSending = false;
  let held: { readonly from: MonitorProducer<Child>; readonly frame: MonitorImageFrame } | null = null;

  async function sendOne(from: MonitorProducer<Child>, frame: MonitorImageFrame) {
    const { generation, consumer, demand, ledger } = state;
    const intent = state.getIntent();
    const lease = normalizeImageLease(frame, from.programSize);
    // The ledger's admit comes last because it records the read as a side effect: if a later
    // condition failed, that read would stay open and block its backing.
    const isWanted =
      lease !== null &&
      state.isCurrent(intent) &&
      from === state.producer &&
      from.live &&
      demand?.visible &&
      isWindowVisible() &&
      !consumer!.paused &&
      !state.resourceWait &&
      state.matchesDemand(generation) &&
      lease.program.resourceEpoch === from.program.resourceEpoch &&
      ledger.admit(generation.id, from, lease, frame.allocationId, consumer!);
    if (!isWanted) return release(from, frame);

    const reader = consumer!;
    reader.reads += 1;
    let isComplete = false;
    // Runs when all references are released, or directly after a failed import. The flag turns a
    // second call into nothing, so reads can't be counted down twice.
    function complete() {
      if (isComplete) return;
      isComplete = true;
      ledger.settleCompletedRead(lease!, reader);
      release(from, lease!);
      reader.reads -= 1;
      if (!reader.active && reader.reads === 0) onReaderGone(reader);
      reconciler.collect();
    }
    const fail = (failure: unknown) => {
      if (generation === state.generation) reconciler.fail(intent, failure);
    };
    const { handle, width, height } = generation!.backings.get(frame.allocationId)!;
    let imported: ImportedTexture;
    try {
      imported = sharedTextureApi!.importSharedTexture({
        handle,
        pixelFormat: 'bgra',
        codedSize: { width, height },
        colorSpace: COLOR_SPACE,
        allReferencesReleased: complete,
      });
    } catch (failure) {
      complete();
      return fail(failure);
    }
    try {
      const delivery: MonitorDelivery = { ...lease, deliveryEpoch: intent.deliveryEpoch };
      await sharedTextureApi!.sendSharedTexture(reader.frame, imported, delivery);
    } catch (failure) {
      // The page may already hold the texture when the send rejects, so the read is only marked
      // here. If the references are released later, complete still settles it.
      ledger.quarantineRead(lease, reader);
      fail(failure);
    } finally {
      imported.release();
    }
  }

  async function sendAll(from: MonitorProducer<Child>, frame: MonitorImageFrame) {
    isSending = true;
    await sendOne(from, frame);
    isSending = false;
    // Nothing is awaited between clearing isSending and starting the next frame, so no send can
    // slip in between.
    const next = held;
    held = null;
    if (next) sendAll(next.from, next.frame);
  }

  function dropHeld() {
    if (held) release(held.from, held.frame);
    held = null;
  }

  return {
    send(from, frame) {
      // With A being sent and B held, an arriving C hands B back and takes its place; the end of A
      // then starts C.
      if (!isSending) return void sendAll(from, frame);
      dropHeld();
      held = { from, frame };
    },
    dropHeld,
  };
}
