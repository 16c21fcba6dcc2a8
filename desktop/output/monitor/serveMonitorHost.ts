import { isRecord } from '#engine';
import { MONITOR_PROTOCOL_VERSION, type MonitorHostOperations, type PageContract } from '#shared';
import type { ChannelRegistry, PageMessageEvent } from '#shell';
import { serveContract } from '../../rules/serveContract';
import type { ProgramMonitorHost } from './programMonitorHost';

/** A host as far as its page reaches it. */
export type ServedMonitorHost = Pick<
  ProgramMonitorHost<never>,
  'registerConsumer' | 'setDemand' | 'unregisterConsumer' | 'notePresented' | 'noteFailure' | 'getState'
>;

/** Answers the pages that show the program. Without a host for one, it is refused everything. */
export function serveMonitorHost(
  registry: ChannelRegistry,
  contract: PageContract<MonitorHostOperations>,
  getHost: (event: PageMessageEvent) => ServedMonitorHost | null | Promise<ServedMonitorHost | null>,
): void {
  type Act<Result> = (
    host: ServedMonitorHost,
    frame: NonNullable<PageMessageEvent['senderFrame']>,
  ) => Result | Promise<Result>;
  async function ask<Result, Refusal>(
    event: PageMessageEvent,
    refusal: Refusal,
    act: Act<Result>,
  ): Promise<Result | Refusal> {
    // The frame as it is now: it may be gone when the host has been found.
    const { senderFrame } = event;
    const host = await getHost(event);
    return host && senderFrame ? act(host, senderFrame) : refusal;
  }
  const tell = (event: PageMessageEvent, act: Act<unknown>) => {
    ask(event, null, act).catch(() => {
      // Nobody waits for an answer, nor for a failure.
    });
  };
  serveContract(registry, contract, {
    register: (event, request) =>
      ask(event, null, (host, frame) =>
        isRecord(request) && request.protocolVersion === MONITOR_PROTOCOL_VERSION
          ? host.registerConsumer(frame, request)
          : null,
      ),
    demand: (event, demand) => ask(event, false, (host, frame) => host.setDemand(frame, demand)),
    getState: (event) => ask(event, null, (host) => host.getState()),
    unregister: (event, epoch) => tell(event, (host, frame) => host.unregisterConsumer(frame, epoch)),
    presented: (event, delivery) => tell(event, (host, frame) => host.notePresented(frame, delivery)),
    failure: (event, report) => tell(event, (host, frame) => host.noteFailure(frame, report)),
  });
}
