import type { ChildProcess } from 'node:child_process';
import type { MessageToOutputHelper, OutputDiagnostics, OutputHelperCommand } from '#shared';
import type { Frame } from '#shell';

// Services of the main process that talk to the helper on their own account. Each is handed in, and may be missing.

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

/** The main window's preview of the program: pages register as its consumer, helpers produce its pictures. */
export interface ProgramMonitorHost {
  registerConsumer(frame: Frame, options: unknown): unknown;
  setDemand(frame: Frame, demand: unknown): Promise<boolean>;
  unregisterConsumer(frame: Frame, epoch: unknown): boolean;
  notePresented(frame: Frame, lease: unknown): boolean;
  noteFailure(frame: Frame, failure: unknown): boolean;
  getState(): OutputDiagnostics['programMonitor'];
  producerReady(child: ChildProcess, program: unknown): void;
  receiveFrame(child: ChildProcess, frame: unknown): void;
  producerError(child: ChildProcess, failure: unknown): void;
  producerStopped(child: ChildProcess, identity: unknown): void;
  producerExited(child: ChildProcess): void;
  dispose(): void;
}

/** How the preview reaches the helper that produces its pictures, and no other. */
export interface ProgramMonitorProducerLine {
  invokeProducer(child: ChildProcess, command: OutputHelperCommand, payload: unknown): Promise<unknown>;
  notifyProducer(child: ChildProcess, message: MessageToOutputHelper): boolean;
}

/** Stands for a preview that isn't there. */
export const NO_PROGRAM_MONITOR: ProgramMonitorHost = {
  registerConsumer: () => null,
  setDemand: async () => false,
  unregisterConsumer: () => false,
  notePresented: () => false,
  noteFailure: () => false,
  getState: () => null,
  producerReady() {},
  receiveFrame() {},
  producerError() {},
  producerStopped() {},
  producerExited() {},
  dispose() {},
};
