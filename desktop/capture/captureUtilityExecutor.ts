/*
 * Carries out commands on one capture utility and sends back what the utility says and when it
 * ends. A 'spawn' creates the utility; later commands must name the same instance and lease. A
 * port arrives separately through registerPort, which returns a token, and a 'prepare' message
 * must carry that token to take the port along. A command that throws in handle is reported as a
 * 'faulted' event, after which the port is closed and the utility killed.
 */
import { randomUUID } from 'node:crypto';
import {
  type CaptureUtilityCommand,
  type CaptureUtilityEvent,
  createCaptureError,
  describeCaptureFailure,
} from '#shared';
import type { Port } from '#shell';
import type { CaptureUtilityHandle } from './captureUtilityHandle';

/** Holds a capture utility in the output helper, with the port of its page, and does with both what the parent says. */
export function createAudioCaptureUtilityExecutor({
  createUtility,
  send,
}: {
  createUtility(): CaptureUtilityHandle;
  send(event: CaptureUtilityEvent): void;
}) {
  let current: { instanceId: string; leaseId: string; utility: CaptureUtilityHandle } | null = null;
  let held: { token: string; port: Port } | null = null;

  function closePort(): void {
    held?.port.close();
    held = null;
  }

  function spawn({ instanceId, leaseId }: CaptureUtilityCommand): void {
    if (current) throw createCaptureError('capture-busy');
    const identity = { instanceId, leaseId };
    let utility: CaptureUtilityHandle;
    try {
      utility = createUtility();
    } catch {
      // A utility that couldn't be created is reported as one that has ended, so the parent needs
      // no separate case for it.
      send({ ...identity, type: 'exit' });
      return;
    }
    current = { ...identity, utility };
    if (utility.pid !== undefined) send({ ...identity, type: 'spawned', pid: utility.pid });
    // Uses the identity fixed at spawn, so each message names the instance it came from.
    utility.on('message', (message) => send({ ...identity, type: 'message', message }));
    utility.on('exit', () => {
      if (current?.utility === utility) {
        closePort();
        current = null;
      }
      send({ ...identity, type: 'exit' });
    });
  }

  function post(
    utility: CaptureUtilityHandle,
    { leaseId, message, token }: CaptureUtilityCommand & { type: 'post' },
  ) {
    if (message?.leaseId !== leaseId) throw createCaptureError('stale-lease');
    if (message.type !== 'prepare') {
      // A token makes sense only with 'prepare'; on another message it is an error.
      if (token !== undefined) throw createCaptureError('invalid-port');
      utility.postMessage(message);
      return;
    }
    if (!held || held.token !== token) throw createCaptureError('invalid-port');
    const { port } = held;
    // Let go before sending, so the port has one owner. If sending fails it is closed here, and
    // the dispose that follows finds nothing left to close.
    held = null;
    try {
      utility.postMessage(message, [port]);
    } catch (error) {
      port.close();
      throw error;
    }
  }

  function perform(command: CaptureUtilityCommand): void {
    const { instanceId, leaseId, type } = command;
    if (typeof instanceId !== 'string' || typeof leaseId !== 'string')
      throw createCaptureError('invalid-request');
    if (type === 'spawn') {
      spawn(command);
      return;
    }
    if (!current || current.instanceId !== instanceId || current.leaseId !== leaseId)
      throw createCaptureError('stale-lease');
    if (type === 'post') post(current.utility, command);
    else if (type === 'kill') {
      closePort();
      current.utility.kill();
    } else if (type === 'close-port') {
      // Another token is ignored, so a late command can't close a port registered since.
      if (held?.token === command.token) closePort();
    } else throw createCaptureError('invalid-request');
  }

  function dispose(): void {
    closePort();
    // `current` stays set until the exit arrives, so a 'spawn' before then is refused as
    // 'capture-busy'.
    current?.utility.kill();
  }

  return {
    /** Keeps a page's port for its lease, under a ticket. */
    registerPort(leaseId: string, port: Port): string {
      // Accepts one port at a time, for the current lease only. A refused port is closed here,
      // since the caller gets no token to reach it with.
      if (current?.leaseId !== leaseId || held) {
        port.close();
        throw createCaptureError('invalid-port');
      }
      held = { token: randomUUID(), port };
      return held.token;
    },
    /** A command that can't be carried out ends the capture, and says so in the utility's place. */
    handle(command: CaptureUtilityCommand): void {
      try {
        perform(command);
      } catch (error) {
        const { instanceId, leaseId } = command;
        const event = { phase: 'faulted', reason: describeCaptureFailure(error).code };
        send({
          instanceId,
          leaseId,
          type: 'message',
          message: { version: 1, leaseId, type: 'event', event },
        });
        dispose();
      }
    },
    dispose,
  };
}
