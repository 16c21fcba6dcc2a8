import type { OutputAuthorityMode, OutputBridge, OutputPortTransport } from '#shared';
import type { BootstrapEntry } from '../bootstrap/bootstrapEntry';
import type { OutputAuthoritativeDriver } from '../commands/outputAuthoritativeDriver';

/** Holds this window's line to the stage, and sees that whoever is at its other end has the show. */
interface BootstrapDelivery {
  open(): void;
  /** Sends the show when somebody needs it, and otherwise keeps it ready for who comes next. */
  deliver(isReady: boolean, authorityMode: OutputAuthorityMode): void;
  close(): void;
}

export function createBootstrapDelivery({
  outputApi,
  driver,
  readEntry,
}: {
  readonly outputApi: Pick<OutputBridge, 'createSourceTransport'> | null;
  readonly driver: Pick<
    OutputAuthoritativeDriver,
    'connectTransport' | 'disconnectTransport' | 'cacheBootstrap' | 'sendBootstrap'
  >;
  readonly readEntry: () => BootstrapEntry | null;
}): BootstrapDelivery {
  let transport: OutputPortTransport | null = null;
  let lastSent: { authorityMode: OutputAuthorityMode; sinkSessionId: string | null } | null = null;
  return {
    open() {
      if (!outputApi) return;
      transport = outputApi.createSourceTransport();
      lastSent = null;
      driver.connectTransport(transport);
    },
    deliver(isReady, authorityMode) {
      if (!isReady) lastSent = null;
      const payload = isReady && readEntry()?.payload;
      if (!payload) return;
      const { sinkSessionId } = payload;
      const isNewSession = sinkSessionId !== null && sinkSessionId !== lastSent?.sinkSessionId;
      if (!transport || (lastSent?.authorityMode === authorityMode && !isNewSession)) {
        driver.cacheBootstrap(payload);
        return;
      }
      driver.sendBootstrap(payload);
      lastSent = { authorityMode, sinkSessionId };
    },
    close() {
      driver.disconnectTransport();
      transport?.close();
      transport = null;
    },
  };
}
