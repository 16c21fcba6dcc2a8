import type { ChildProcess } from 'node:child_process';
import type { MessageToOutputHelper, StructureExportConfig, StructureExportStatus } from '#shared';
import type { ProgramMonitorHost, ProgramMonitorHostOptions } from '../monitor/programMonitorHost';

// Services of the main process that take part in its output. Each is handed in, and may be missing.

/** The audio capture service: pages in the helper hear through it as well. */
export interface HelperAudioCapture {
  attachHelper(child: ChildProcess, send: (message: MessageToOutputHelper) => boolean): void;
  handleHelperMessage(child: ChildProcess, data: string): void;
  /** Never rejects. */
  handleHelperRequest(child: ChildProcess, payload: unknown): Promise<unknown>;
  helperUnavailable(child: ChildProcess, exited?: boolean): void;
  /** Settles when everybody who no longer owns the capture has lost it. */
  ownerChanged(): Promise<void>;
}

/** Makes the main window's preview of the program, given its line to the helper whose pictures it shows. */
export type CreateProgramMonitor = (
  line: Pick<ProgramMonitorHostOptions<ChildProcess>, 'invokeProducer' | 'notifyProducer'>,
) => ProgramMonitorHost<ChildProcess>;

/** Which page produces the structure of the sound: the stage in the helper, or the main window. */
export type ProducerOwner = 'stage' | 'local';

/** Streams the structure of the sound to other programs. */
export interface StructureExport {
  configure(config: StructureExportConfig): Promise<unknown>;
  /** Turns to whoever produces it now; with `forceRotation` it forgets the producer it has. */
  refreshExpectedProducer(options?: { forceRotation: boolean }): Promise<unknown>;
  handleProducerMessage(message: unknown): unknown;
  getStatus(): StructureExportStatus;
  dispose(): Promise<void>;
}

export type CreateStructureExport = (options: {
  readonly initialConfig: StructureExportConfig;
  resolveExpectedProducerRole(): ProducerOwner;
  /** False when nobody could be asked. */
  sendSampleRequest(request: unknown): boolean;
  publishStatus(): void;
}) => StructureExport;
