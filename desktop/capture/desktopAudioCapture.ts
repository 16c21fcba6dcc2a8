import { setTimeout as sleep } from 'node:timers/promises';
import type { AudioCaptureLease } from '#engine';
import { isRecord } from '#engine';
import { type CaptureSourceList, type CaptureStateSnapshot, createCaptureError } from '#shared';
import type { Application, ChannelRegistry, Port } from '#shell';
import { createCaptureHelpers, type HelperCaptureHost } from './captureHelpers';
import { createAudioCaptureService } from './captureService';
import type { CaptureUtilityHandle } from './captureUtilityHandle';
import { createDiscoveryClient } from './discoveryClient';
import { type PageCaptureHost, servePageCaptureHosts } from './pageCaptureHosts';
import { createAudioCaptureSourceCatalog } from './sourceCatalog';

const PROGRESS_INTERVAL_MS = 250;
const HELPER_POLL_MS = 100;
const HELPER_POLLS = 50;

type CaptureHost = PageCaptureHost | HelperCaptureHost;

interface DesktopAudioCaptureOptions {
  readonly app: Pick<Application, 'getProcesses'>;
  /** Admits the main window's page only. */
  readonly channelHost: ChannelRegistry;
  createUtility(): CaptureUtilityHandle;
  /** Which page may capture now: the main window's, or a stage's in the output helper. */
  getOwner(): 'local' | 'stage';
  readonly enabled: boolean;
  readonly platform: string;
  /** How many times slower this machine may be than others. */
  readonly patienceScale?: () => number;
}

/** Lets pages hear other programs, and the output helper's pages as well: one page at a time, one capture in all. */
export function createDesktopAudioCaptureRuntime({
  app,
  channelHost,
  createUtility,
  getOwner,
  enabled,
  platform,
  patienceScale = () => 1,
}: DesktopAudioCaptureOptions) {
  let isDisposed = false;
  const discovery = createDiscoveryClient({ createUtility, patienceScale });
  const catalog = createAudioCaptureSourceCatalog({
    platform,
    mainPid: process.pid,
    async readOwnedProcesses() {
      await waitForHelpers();
      const { complete, pids } = helpers.readOwnedProcesses();
      const own = (await app.getProcesses()).map(({ pid }) => pid);
      return { complete, pids: [...own, ...pids] };
    },
  });
  const service = createAudioCaptureService<CaptureHost>({
    patienceScale,
    createUtility: ({ host, leaseId }) =>
      'page' in host ? createUtility() : helpers.createUtility(host, leaseId),
    isAuthorizedHost,
    resolveSelection: catalog.resolve,
    onState(host, snapshot) {
      if ('page' in host) pages.pushState(host, snapshot);
      else helpers.pushState(host, snapshot);
      poll(host, snapshot);
    },
  });
  const revokeHost = (host: CaptureHost) => void service.revokeHost(host).catch(() => {});
  const helpers = createCaptureHelpers({ perform, revokeHost });
  const pages = servePageCaptureHosts({
    channelHost,
    perform,
    prepare: service.prepare,
    onGone: revokeHost,
  });

  function isAuthorizedHost(host: CaptureHost): boolean {
    if (isDisposed || !host.alive) return false;
    return 'page' in host
      ? !host.page.isDestroyed() && getOwner() === 'local'
      : host.helper.connected && getOwner() === 'stage';
  }

  // While a capture runs, its source is looked after: an application that has quit ends it.
  let watched: { readonly leaseId: string; readonly timer: ReturnType<typeof setInterval> } | null = null;
  function poll(host: CaptureHost, { version, leaseId, phase }: CaptureStateSnapshot): void {
    if (phase !== 'running') {
      if (watched?.leaseId !== leaseId) return;
      clearInterval(watched.timer);
      watched = null;
    } else if (watched?.leaseId !== leaseId) {
      clearInterval(watched?.timer);
      let isAsking = false;
      const timer = setInterval(async () => {
        if (isAsking) return;
        isAsking = true;
        await service.refreshProgress(host, { version, leaseId }).catch(() => {});
        isAsking = false;
      }, PROGRESS_INTERVAL_MS);
      watched = { leaseId, timer: timer.unref() };
    }
  }

  /** An output helper that is only just starting soon tells which processes are its own. */
  async function waitForHelpers(): Promise<void> {
    for (let polls = HELPER_POLLS * patienceScale(); polls > 0 && !isDisposed; polls--) {
      if (helpers.readOwnedProcesses().complete) return;
      await sleep(HELPER_POLL_MS);
    }
  }

  async function list(): Promise<CaptureSourceList> {
    const refuse = (reason: string) => ({ available: false, reason, applications: [] });
    if (!enabled) return refuse('qualification-pending');
    if (platform !== 'darwin' && platform !== 'win32') return refuse('unsupported');
    const answer = await discovery.discover();
    const { available, reason } = isRecord(answer) ? answer : {};
    return available === true ? catalog.refresh(discovery.readContext()) : refuse(String(reason));
  }

  let newestList: Promise<CaptureSourceList> | null = null;
  /** Of two lists at once only the newer can be finished: whoever has asked before gets that one. */
  function listNewest(): Promise<CaptureSourceList> {
    const own: Promise<CaptureSourceList> = list().catch((error) => {
      if (newestList === own) throw error;
      return newestList!;
    });
    newestList = own;
    return own;
  }

  async function perform(host: CaptureHost, operation: string, argument: unknown): Promise<unknown> {
    if (!host.alive) throw createCaptureError('unauthorized-host');
    const grant = argument as AudioCaptureLease;
    switch (operation) {
      case 'list':
        return listNewest();
      case 'open': {
        if (!enabled) throw createCaptureError('qualification-pending');
        const { requestId, selection } = isRecord(argument) ? argument : {};
        return service.open(host, { requestId: requestId as number, selection });
      }
      case 'start':
        return service.start(host, grant);
      case 'stop':
        return service.stop(host, grant);
      case 'cancel':
        return service.cancelOpen(host, argument as number);
      case 'prepare':
        if (!('page' in host) && isRecord(argument)) {
          if (!host.utility) throw createCaptureError('stale-lease');
          const port = host.utility.remotePort(argument.token);
          return service.prepare(host, argument.grant as AudioCaptureLease, port as Port);
        }
    }
    throw createCaptureError('invalid-request');
  }

  return {
    attachHelper: helpers.attachHelper,
    handleHelperMessage: helpers.handleHelperMessage,
    handleHelperRequest: helpers.handleHelperRequest,
    helperUnavailable: helpers.helperUnavailable,
    /** Settles when everybody who no longer owns the capture has lost it. */
    async ownerChanged(): Promise<void> {
      const strangers = [...pages.list(), ...helpers.listHosts()].filter((host) => !isAuthorizedHost(host));
      await Promise.allSettled(strangers.map((host) => service.revokeHost(host)));
    },
    async dispose(): Promise<void> {
      if (isDisposed) return;
      isDisposed = true;
      clearInterval(watched?.timer);
      pages.dispose();
      await service.dispose().catch(() => {});
      discovery.dispose();
    },
  };
}

export type DesktopAudioCapture = ReturnType<typeof createDesktopAudioCaptureRuntime>;
