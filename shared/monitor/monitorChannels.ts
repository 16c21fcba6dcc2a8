import type { PageContract } from '../pageContract';
import type { MonitorDelivery, MonitorDeliveryIdentity, MonitorFailure } from './monitorDelivery';
import type { MonitorDemand, MonitorState } from './monitorState';

/** The version of what hosts and consumers of program pictures say to each other. */
export const MONITOR_PROTOCOL_VERSION = 2;

/** What a consumer gives to be registered; `recover` with its earlier epoch after it lost its GPU. */
interface MonitorRegistrationRequest {
  readonly protocolVersion: typeof MONITOR_PROTOCOL_VERSION;
  readonly recover?: true;
  readonly consumerEpoch?: string;
}

/** What a registered consumer is known by. */
export interface MonitorRegistration {
  readonly consumerEpoch: string;
  readonly protocolVersion: typeof MONITOR_PROTOCOL_VERSION;
}

/** What a page that shows the program says to whoever sends it the pictures. */
export interface MonitorHostOperations {
  /** Null when this page may not, or speaks another version. */
  register(request: MonitorRegistrationRequest): Promise<MonitorRegistration | null>;
  /** Settles once the host has acted on it. */
  demand(demand: MonitorDemand): Promise<boolean>;
  unregister(consumerEpoch: string): void;
  presented(delivery: MonitorDelivery): void;
  failure(
    report: Pick<MonitorFailure, 'lease' | 'unconfirmed' | 'error'> & Partial<MonitorDeliveryIdentity>,
  ): void;
  getState(): Promise<MonitorState | null>;
  subscribeState(listener: (state: MonitorState) => void): () => void;
}

const channelsOf = (area: string): PageContract<MonitorHostOperations> => ({
  register: { asks: `${area}:register` },
  demand: { asks: `${area}:demand` },
  unregister: { tells: `${area}:unregister` },
  presented: { tells: `${area}:presented` },
  failure: { tells: `${area}:failure` },
  getState: { asks: `${area}:get-state` },
  subscribeState: { hears: `${area}:state` },
});

/** The main window's preview, and its host in the main process. */
export const PROGRAM_MONITOR_CHANNELS = channelsOf('program-monitor');

/** The page that fills a screen, and its host in the output helper. */
export const DISPLAY_OUTPUT_CHANNELS = channelsOf('display-output');

/** What only the page that fills a screen says and hears. */
interface ScreenPageOperations {
  /** Keys that people press now go to the audience's screen. */
  tookFocus(): void;
  /** Its last picture is too old to be seen, or isn't any more. */
  subscribeDark(listener: (isDark: boolean) => void): () => void;
}

export const SCREEN_PAGE: PageContract<ScreenPageOperations> = {
  tookFocus: { tells: 'display-output:took-focus' },
  subscribeDark: { hears: 'display-output:dark' },
};
