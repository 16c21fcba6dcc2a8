import { randomUUID } from 'node:crypto';
import { type AudioCaptureLease, isRecord } from '#engine';
import {
  AUDIO_CAPTURE_CHANNELS,
  type CapturePreparation,
  type CaptureReply,
  type CaptureStateSnapshot,
  createCaptureError,
  describeCaptureFailure,
} from '#shared';
import type { ChannelRegistry, Page, PageEvents, Port } from '#shell';
import { pushTo, serveContract } from '../rules/serveContract';

/** One document that has asked for the sound of other programs. The next document in its place is another host. */
export interface PageCaptureHost {
  readonly id: string;
  readonly page: Page;
  alive: boolean;
}

interface PageCaptureHostsOptions {
  /** Admits the pages that may capture. */
  readonly channelHost: ChannelRegistry;
  perform(host: PageCaptureHost, operation: string, argument: unknown): Promise<unknown>;
  /** Hands over the port for the samples, or closes it. */
  prepare(host: PageCaptureHost, grant: AudioCaptureLease, port: Port): Promise<unknown>;
  onHost?(host: PageCaptureHost): void;
  onGone(host: PageCaptureHost): void;
}

/** Answers what pages ask about the sound of other programs, each for as long as its document is there. */
export function servePageCaptureHosts({
  channelHost,
  perform,
  prepare,
  onHost = () => {},
  onGone,
}: PageCaptureHostsOptions) {
  const hosts = new Map<Page, PageCaptureHost>();
  const retirements = new Map<PageCaptureHost, () => void>();
  let isDisposed = false;

  function welcome(page: Page): PageCaptureHost {
    const known = hosts.get(page);
    if (known) return known;
    if (isDisposed) throw createCaptureError('unauthorized-host');
    const host: PageCaptureHost = { id: randomUUID(), page, alive: true };
    const retire = () => {
      host.alive = false;
      hosts.delete(page);
      retirements.delete(host);
      page.off('destroyed', retire);
      page.off('did-start-navigation', follow);
      onGone(host);
    };
    const follow = ({ isMainFrame, isSameDocument }: PageEvents['did-start-navigation'][0]) => {
      if (isMainFrame && !isSameDocument) retire();
    };
    page.on('destroyed', retire);
    page.on('did-start-navigation', follow);
    hosts.set(page, host);
    retirements.set(host, retire);
    onHost(host);
    return host;
  }

  serveContract(channelHost, AUDIO_CAPTURE_CHANNELS, {
    async command({ sender }, command): Promise<CaptureReply> {
      try {
        const { operation, argument } = isRecord(command) ? command : {};
        return { ok: true, value: await perform(welcome(sender), String(operation), argument) };
      } catch (error) {
        return { ok: false, error: describeCaptureFailure(error) };
      }
    },
    async prepare({ sender, ports }, given) {
      const grant = (isRecord(given) ? given : {}) as unknown as AudioCaptureLease;
      const { leaseId } = grant;
      const answer = (preparation: CapturePreparation) => {
        if (hosts.has(sender)) pushTo(sender, AUDIO_CAPTURE_CHANNELS, 'subscribePrepared', preparation);
      };
      try {
        const host = welcome(sender);
        const [port] = ports;
        if (!port || ports.length > 1) throw createCaptureError('invalid-port');
        await prepare(host, grant, port);
        answer({ leaseId, ok: true });
      } catch (error) {
        for (const port of ports) port.close();
        answer({ leaseId, ok: false, error: describeCaptureFailure(error) });
      }
    },
  });

  return {
    pushState({ alive, page }: PageCaptureHost, snapshot: CaptureStateSnapshot): void {
      if (alive && !page.isDestroyed()) pushTo(page, AUDIO_CAPTURE_CHANNELS, 'subscribeState', snapshot);
    },
    list: () => [...hosts.values()],
    dispose(): void {
      isDisposed = true;
      for (const retire of [...retirements.values()]) retire();
    },
  };
}
