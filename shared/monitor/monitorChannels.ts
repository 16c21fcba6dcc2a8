/** The version of what hosts and consumers of program pictures say to each other. */
export const MONITOR_PROTOCOL_VERSION = 2;

const channelsOf = <Area extends string>(area: Area) =>
  ({
    register: `${area}:register`,
    demand: `${area}:demand`,
    unregister: `${area}:unregister`,
    presented: `${area}:presented`,
    failure: `${area}:failure`,
    state: `${area}:state`,
    getState: `${area}:get-state`,
  }) as const;

/** What the main window's preview says to its host in the main process. */
export const PROGRAM_MONITOR_CHANNELS = channelsOf('program-monitor');

/** What the page that fills a screen says to its host in the output helper. */
export const DISPLAY_OUTPUT_CHANNELS = channelsOf('display-output');

export type MonitorChannels = typeof PROGRAM_MONITOR_CHANNELS | typeof DISPLAY_OUTPUT_CHANNELS;

/** What a consumer gives to be registered; `recover` with its earlier epoch after it lost its GPU. */
export interface MonitorRegistrationRequest {
  readonly protocolVersion: typeof MONITOR_PROTOCOL_VERSION;
  readonly recover?: true;
  readonly consumerEpoch?: string;
}

/** What a registered consumer is known by. */
export interface MonitorRegistration {
  readonly consumerEpoch: string;
  readonly protocolVersion: typeof MONITOR_PROTOCOL_VERSION;
}
