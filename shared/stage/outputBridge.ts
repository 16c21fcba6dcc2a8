import type { OutputConfig } from '../output/outputConfig';
import type { OutputDisplayRecord } from '../output/outputDisplay';
import type { OutputSink } from '../output/outputStageAddress';
import type { OutputStatus } from '../output/outputStatus';
import type { ProgramOutputSelection } from '../output/programOutputSelection';
import type { PageContract } from '../pageContract';
import type { OutputAuthoritativeCommand } from './commands';
import {
  OUTPUT_AUTHORITATIVE_BRIDGE_STATUS_CHANNEL,
  OUTPUT_DEBUG_CHANNEL,
  OUTPUT_LOCAL_AUTHORITATIVE_COMMAND_CHANNEL,
  OUTPUT_PORT_CLOSE_CHANNEL,
  OUTPUT_PORT_OPEN_CHANNEL,
  OUTPUT_RENDERER_DIAGNOSTICS_CHANNEL,
  OUTPUT_STAGE_PRESENTATION_DEMAND_CHANNEL,
  type OutputPortRequest,
} from './portProtocol';
import type { OutputPortTransport } from './portTransport';

/** A change of the output's configuration. What it doesn't name stays; a destination may be told in either form. */
export type OutputConfigPatch = Partial<OutputConfig> & {
  readonly programOutput?: Partial<ProgramOutputSelection>;
};

/** What a page may ask about outputs, in the main process as in the output helper. */
interface OutputOperations {
  /** Null while nothing controls an output. */
  getOutputStatus(): Promise<OutputStatus | null>;
  configureOutput(config: OutputConfigPatch): Promise<OutputStatus | null>;
  /** Replaces the process that renders the program, with the same configuration. The status says how it goes. */
  restartOutput(): Promise<void>;
  subscribeStatus(listener: (status: OutputStatus | null) => void): () => void;
  getAvailableDisplays(): Promise<readonly OutputDisplayRecord[]>;
  subscribeAvailableDisplays(listener: (displays: readonly OutputDisplayRecord[]) => void): () => void;
  runDebugCommand(request: { readonly command: string; readonly payload: unknown }): Promise<unknown>;
  /** For the stage itself, past its coordinator. */
  sendLocalAuthoritativeCommand(command: OutputAuthoritativeCommand): Promise<unknown>;
  pushRendererDiagnostics(snapshot: unknown): Promise<unknown>;
  subscribeLocalAuthoritativeCommand(listener: (command: OutputAuthoritativeCommand) => void): () => void;
  subscribeAuthoritativeBridgeStatus(listener: (status: unknown) => void): () => void;
  openPort(request: OutputPortRequest): void;
  closePort(request: OutputPortRequest): void;
}

export const OUTPUT: PageContract<OutputOperations> = {
  getOutputStatus: { asks: 'output-get-status' },
  configureOutput: { asks: 'output-configure' },
  restartOutput: { asks: 'output-restart' },
  subscribeStatus: { hears: 'output-status' },
  getAvailableDisplays: { asks: 'output-get-displays' },
  subscribeAvailableDisplays: { hears: 'output-displays-changed' },
  runDebugCommand: { asks: OUTPUT_DEBUG_CHANNEL },
  sendLocalAuthoritativeCommand: { asks: OUTPUT_LOCAL_AUTHORITATIVE_COMMAND_CHANNEL },
  pushRendererDiagnostics: { asks: OUTPUT_RENDERER_DIAGNOSTICS_CHANNEL },
  subscribeLocalAuthoritativeCommand: { hears: OUTPUT_LOCAL_AUTHORITATIVE_COMMAND_CHANNEL },
  subscribeAuthoritativeBridgeStatus: { hears: OUTPUT_AUTHORITATIVE_BRIDGE_STATUS_CHANNEL },
  openPort: { tells: OUTPUT_PORT_OPEN_CHANNEL },
  closePort: { tells: OUTPUT_PORT_CLOSE_CHANNEL },
};

/** What only a stage page hears. */
interface StagePageOperations {
  /** Whether anybody is shown the program, so that the stage must go on presenting frames. */
  subscribePresentationDemand(listener: (isDemanded: boolean) => void): () => void;
}

export const STAGE_PAGE: PageContract<StagePageOperations> = {
  subscribePresentationDemand: { hears: OUTPUT_STAGE_PRESENTATION_DEMAND_CHANNEL },
};

/** The main window's `desktopApi.output`: its operations, and its lines to the output coordinator. */
export interface OutputBridge extends Omit<OutputOperations, 'openPort' | 'closePort' | 'runDebugCommand'> {
  createSourceTransport(): OutputPortTransport;
  createSinkTransport(sink: OutputSink): OutputPortTransport;
  debugCommand(command: string, payload?: unknown): Promise<unknown>;
}

export const OUTPUT_STAGE_FRAMEBUFFER_PIXEL_RATIO_ARGUMENT_PREFIX =
  '--tessel-output-framebuffer-pixel-ratio=';

/** How many pixels of the stage's picture lie along one of its page's; 1 unless a page is started with another ratio. */
export function readFramebufferPixelRatio(startArguments: readonly string[]): number {
  const prefix = OUTPUT_STAGE_FRAMEBUFFER_PIXEL_RATIO_ARGUMENT_PREFIX;
  const argument = startArguments.find((text) => text.startsWith(prefix));
  const ratio = Number(argument?.slice(prefix.length));
  return Number.isFinite(ratio) && ratio > 0 ? ratio : 1;
}
