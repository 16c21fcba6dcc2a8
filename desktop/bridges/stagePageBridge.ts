import {
  readFramebufferPixelRatio,
  STAGE_PAGE,
  STAGE_RENDERED_MESSAGE_TYPE,
  type StagePageApi,
} from '#shared';
import type { PageShell } from '#shell/page';
import { connectContract } from './connectContract';
import { createOutputBridge } from './outputBridge';

/** The little that an output-stage page may use. It presents frames until it is told that nobody sees them. */
export function createStagePageBridge(
  page: Pick<PageShell, 'platform' | 'arguments' | 'invoke' | 'send' | 'subscribe' | 'giveFrame'>,
  findProgramCanvas: () => HTMLCanvasElement | null,
): StagePageApi {
  let presentationEnabled = true;
  const listeners = new Set<(isDemanded: boolean) => void>();
  connectContract(page, STAGE_PAGE).subscribePresentationDemand((isDemanded) => {
    if (typeof isDemanded !== 'boolean' || isDemanded === presentationEnabled) return;
    presentationEnabled = isDemanded;
    for (const listener of listeners) listener(isDemanded);
  });
  const { subscribeStatus, createSinkTransport } = createOutputBridge(page);
  return {
    platform: page.platform,
    outputFramebufferPixelRatio: readFramebufferPixelRatio(page.arguments),
    output: {
      subscribeStatus,
      createSinkTransport(sink) {
        const transport = createSinkTransport(sink);
        return {
          ...transport,
          /** A finished frame leaves the page right after its report, so that nobody takes it for the one before. */
          postMessage(message, transfer) {
            transport.postMessage(message, transfer);
            const canvas = message.type === STAGE_RENDERED_MESSAGE_TYPE ? findProgramCanvas() : null;
            if (canvas) page.giveFrame(canvas);
          },
        };
      },
      subscribePresentationDemand(listener) {
        if (typeof listener !== 'function') return () => {};
        listeners.add(listener);
        listener(presentationEnabled);
        return () => {
          listeners.delete(listener);
        };
      },
    },
  };
}
