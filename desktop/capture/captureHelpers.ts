import type { ChildProcess } from 'node:child_process';
import { isPositiveProtocolInteger } from '#engine';
import {
  type CaptureStateSnapshot,
  type CaptureUtilityEvent,
  createCaptureError,
  decodeAudioCaptureControl,
  describeCaptureFailure,
  encodeAudioCaptureControl,
  type MessageToOutputHelper,
  OUTPUT_HELPER_MESSAGE_TYPES,
  readAudioCaptureMessage,
} from '#shared';
import { createRemoteAudioCaptureUtility, type RemoteCaptureUtility } from './remoteCaptureUtility';

const MAX_INVENTORY = 16384;
const INVENTORY_PATIENCE_MS = 1500;
const MAX_HOST_ID_LENGTH = 128;

/** A page in an output helper that wants to hear other programs. */
export interface HelperCaptureHost {
  readonly id: string;
  readonly helper: CaptureHelperRecord;
  alive: boolean;
  /** The one of its latest lease. */
  utility: RemoteCaptureUtility | null;
}

/** One output helper, from its start until it has ended with all its utilities. */
interface CaptureHelperRecord {
  readonly child: ChildProcess;
  connected: boolean;
  exited: boolean;
  inventory: { readonly pids: readonly number[]; readonly atMs: number } | null;
  readonly hosts: Map<string, HelperCaptureHost>;
  readonly utilities: Set<RemoteCaptureUtility>;
  send(value: unknown): boolean;
}

interface CaptureHelpersOptions {
  perform(host: HelperCaptureHost, operation: string, argument: unknown): Promise<unknown>;
  revokeHost(host: HelperCaptureHost): void;
}

/** The main process's side of every capture that runs in an output helper. */
export function createCaptureHelpers({ perform, revokeHost }: CaptureHelpersOptions) {
  const records = new Map<ChildProcess, CaptureHelperRecord>();

  function retire(host: HelperCaptureHost): void {
    host.alive = false;
    host.helper.hosts.delete(host.id);
    revokeHost(host);
  }

  function forgetEnded(record: CaptureHelperRecord): void {
    if (record.exited && record.utilities.size === 0) records.delete(record.child);
  }

  return {
    attachHelper(child: ChildProcess, send: (message: MessageToOutputHelper) => boolean): void {
      if (records.has(child)) return;
      records.set(child, {
        child,
        connected: true,
        exited: false,
        inventory: null,
        hosts: new Map(),
        utilities: new Set(),
        send: (value) =>
          send({ type: OUTPUT_HELPER_MESSAGE_TYPES.audioCapture, data: encodeAudioCaptureControl(value) }),
      });
    },

    handleHelperMessage(child: ChildProcess, data: string): void {
      const record = records.get(child);
      if (!record?.connected) return;
      const { type, hostId, pids, event } = readAudioCaptureMessage(data);
      if (type === 'inventory') {
        if (Array.isArray(pids) && pids.length <= MAX_INVENTORY && pids.every(isPositiveProtocolInteger))
          record.inventory = { pids, atMs: performance.now() };
      } else if (type === 'utility') {
        for (const utility of [...record.utilities]) utility.handle(event as CaptureUtilityEvent);
      } else if (typeof hostId === 'string' && hostId.length <= MAX_HOST_ID_LENGTH) {
        const known = record.hosts.get(hostId);
        if (type === 'host' && !known)
          record.hosts.set(hostId, { id: hostId, helper: record, alive: true, utility: null });
        if (type === 'host-gone' && known) retire(known);
      }
    },

    /** Answers a page of a helper; the failure is part of the answer. */
    async handleHelperRequest(child: ChildProcess, payload: unknown): Promise<string> {
      try {
        const record = records.get(child);
        const { hostId, operation, argument } = decodeAudioCaptureControl(payload) as Record<string, unknown>;
        if (!record?.connected) throw createCaptureError('helper-disconnected');
        const host = record.hosts.get(String(hostId));
        if (!host) throw createCaptureError('unauthorized-host');
        const value = await perform(host, String(operation), argument);
        return encodeAudioCaptureControl({ ok: true, value });
      } catch (error) {
        return encodeAudioCaptureControl({ ok: false, error: describeCaptureFailure(error) });
      }
    },

    helperUnavailable(child: ChildProcess, exited = false): void {
      const record = records.get(child);
      if (!record) return;
      record.connected = false;
      // One that couldn't be started never ends either.
      record.exited ||= exited || child.pid === undefined;
      for (const host of [...record.hosts.values()]) retire(host);
      for (const utility of [...record.utilities]) utility.disconnect();
      forgetEnded(record);
    },

    createUtility(host: HelperCaptureHost, leaseId: string): RemoteCaptureUtility {
      const { helper } = host;
      const utility = createRemoteAudioCaptureUtility({
        leaseId,
        isHelperAlive: () => !helper.exited,
        send: (event) => helper.connected && helper.send({ type: 'utility', event }),
      });
      host.utility = utility;
      helper.utilities.add(utility);
      utility.on('exit', () => {
        helper.utilities.delete(utility);
        forgetEnded(helper);
      });
      return utility;
    },

    pushState({ helper, id, alive }: HelperCaptureHost, state: CaptureStateSnapshot): void {
      if (alive && helper.connected) helper.send({ type: 'state', hostId: id, state });
    },

    listHosts: () => [...records.values()].flatMap(({ hosts }) => [...hosts.values()]),

    /** Incomplete while any helper hasn't just told its own. */
    readOwnedProcesses() {
      const helpers = [...records.values()];
      const oldest = performance.now() - INVENTORY_PATIENCE_MS;
      return {
        complete: helpers.every(
          ({ connected, inventory }) => connected && inventory && inventory.atMs >= oldest,
        ),
        pids: helpers.flatMap(({ child, inventory, utilities }) =>
          [child.pid, ...(inventory?.pids ?? []), ...[...utilities].map(({ pid }) => pid)].filter(
            (pid) => pid !== undefined,
          ),
        ),
      };
    },
  };
}
