// What the main process and the output helper say to each other. The helper is this program started again, so both
// ends are built from these tables; only the versions are compared, once, when a helper reports that it is ready.
import type { OutputDisplayRecord } from './outputDisplay';

/** The switch that starts the program as the output helper. */
export const OUTPUT_HELPER_MODE_ARG = '--tessel-output-helper';
/** "1" in the helper's environment. */
export const OUTPUT_HELPER_ENABLED_ENV = 'TESSEL_OUTPUT_HELPER';
/** The main process's id in the helper's environment, so that the helper notices when it is gone. */
export const OUTPUT_HELPER_PARENT_PID_ENV = 'TESSEL_OUTPUT_HELPER_PARENT_PID';

/** The `type` of every message, by the name that both ends use. */
export const OUTPUT_HELPER_MESSAGE_TYPES = Object.freeze({
  ready: 'output-helper:ready',
  invoke: 'output-helper:invoke',
  response: 'output-helper:response',
  status: 'output-helper:status',
  updateWorkSafetyContext: 'output-helper:update-work-safety-context',
  updateWorkSafetyFact: 'output-helper:update-work-safety-fact',
  updateWorkSafetyRevoke: 'output-helper:update-work-safety-revoke',
  updateWorkSafetyAck: 'output-helper:update-work-safety-ack',
  programMonitorReady: 'output-helper:program-monitor-ready',
  programMonitorFrame: 'output-helper:program-monitor-frame',
  programMonitorError: 'output-helper:program-monitor-error',
  programMonitorStopped: 'output-helper:program-monitor-stopped',
  programMonitorRelease: 'output-helper:program-monitor-release',
  parentInvoke: 'output-helper:parent-invoke',
  parentResponse: 'output-helper:parent-response',
  sourceAttach: 'output-helper:source-attach',
  sourceDetach: 'output-helper:source-detach',
  sourceMessage: 'output-helper:source-message',
  structureExportMessage: 'output-helper:structure-export-message',
  structureExportSampleRequest: 'output-helper:structure-export-sample-request',
  audioCapture: 'output-helper:audio-capture',
  displays: 'output-helper:displays',
} as const);

type MessageTypes = typeof OUTPUT_HELPER_MESSAGE_TYPES;
type OutputHelperMessageName = keyof MessageTypes;

/** Requests of the main process. */
export const OUTPUT_HELPER_COMMANDS = Object.freeze({
  getStatus: 'get-status',
  configureProgramMonitor: 'configure-program-monitor',
  activateProgramMonitor: 'activate-program-monitor',
  deactivateProgramMonitor: 'deactivate-program-monitor',
  /** Answered as soon as the configuration is accepted, before it is applied. */
  configureOutput: 'configure-output',
  runDebugCommand: 'run-debug-command',
  /** Answered when the output has ended; the helper quits right after. */
  shutdown: 'shutdown',
} as const);
export type OutputHelperCommand = (typeof OUTPUT_HELPER_COMMANDS)[keyof typeof OUTPUT_HELPER_COMMANDS];

/** Requests of the helper. */
export const OUTPUT_HELPER_PARENT_COMMANDS = Object.freeze({
  /** For debug commands: only the main window has a live button. */
  setLiveInputState: 'set-live-input-state',
  /** The screen that shows the program has the keyboard, which belongs to the operator. */
  takeBackFocus: 'take-back-focus',
  audioCapture: 'audio-capture',
} as const);

/** What a helper and its parent must agree on before anything is asked. */
export const OUTPUT_HELPER_VERSIONS = Object.freeze({
  imageConsumerProtocolVersion: 2,
  programSessionAbi: 2,
  configurationProtocolVersion: 2,
});

/** Which controls of the main process a helper's word about update work belongs to. */
export interface UpdateWorkSafetyContext {
  helperGeneration: number;
  /** Rises with everything that the main process asks of outputs. */
  controlRevision: number;
}

/** The fields of every message beside `type`. Records that only pass through are `unknown` here. */
interface MessageFields {
  /** The helper's first word: its controller exists and may be asked. */
  ready: typeof OUTPUT_HELPER_VERSIONS;
  invoke: {
    /** Null for "shutdown", whose answer nobody waits for. */
    requestId: number | null;
    command: OutputHelperCommand;
    payload: unknown;
    /** With "configure-output" alone. */
    configuration?: { helperGeneration: number; configRevision: string };
  };
  /** `error` is never empty; without one, the request succeeded. */
  response: { requestId: number | null; result?: unknown; error?: string; errorCode?: string | null };
  /** The helper's whole output status, on each change. */
  status: { status: unknown };
  updateWorkSafetyContext: UpdateWorkSafetyContext;
  /** Whether update work would disturb the helper now. */
  updateWorkSafetyFact: UpdateWorkSafetyContext & { safetyRevision: number; safe: boolean };
  /** The helper is about to do what an update must not disturb, and waits for the acknowledgement. */
  updateWorkSafetyRevoke: UpdateWorkSafetyContext & { safetyRevision: number; requestId: number };
  updateWorkSafetyAck: UpdateWorkSafetyContext & { safetyRevision: number; requestId: number };
  programMonitorReady: { program: unknown };
  programMonitorFrame: { frame: unknown };
  programMonitorError: { failure: unknown };
  programMonitorStopped: { identity: { readonly sessionId: string; readonly producerEpoch: string } };
  /** Gives a monitor image back: the very frame record that came. */
  programMonitorRelease: { lease: unknown };
  parentInvoke: { requestId: number; command: string; payload: unknown };
  parentResponse: { requestId: number | null; result: unknown; error: string | null };
  /** The main window has a new port to the stage. */
  sourceAttach: object;
  sourceDetach: object;
  /** One message of the main window for the stage, or back. */
  sourceMessage: { message: unknown };
  structureExportMessage: { message: unknown };
  structureExportSampleRequest: { request: unknown };
  /** One record of the capture service, already as text. */
  audioCapture: { data: string };
  /** Every connected display: the helper's own browsers are headless and see none. */
  displays: { displays: readonly OutputDisplayRecord[] };
}

/** One message by its name, or any of several names. */
export type OutputHelperMessage<Name extends OutputHelperMessageName = OutputHelperMessageName> = {
  [Key in Name]: { type: MessageTypes[Key] } & MessageFields[Key];
}[Name];

/** What a helper hears. */
export type MessageToOutputHelper = OutputHelperMessage<
  | 'invoke'
  | 'updateWorkSafetyContext'
  | 'updateWorkSafetyAck'
  | 'programMonitorRelease'
  | 'parentResponse'
  | 'sourceAttach'
  | 'sourceDetach'
  | 'sourceMessage'
  | 'structureExportSampleRequest'
  | 'audioCapture'
  | 'displays'
>;

/** What a helper says. */
export type MessageFromOutputHelper = OutputHelperMessage<
  | 'ready'
  | 'response'
  | 'status'
  | 'updateWorkSafetyFact'
  | 'updateWorkSafetyRevoke'
  | 'programMonitorReady'
  | 'programMonitorFrame'
  | 'programMonitorError'
  | 'programMonitorStopped'
  | 'parentInvoke'
  | 'sourceMessage'
  | 'structureExportMessage'
  | 'audioCapture'
>;

/** Whether this process was started as the output helper. */
export function isOutputHelperMode({
  argv,
  env,
}: {
  argv: readonly string[];
  env: Readonly<Record<string, string | undefined>>;
}): boolean {
  return env[OUTPUT_HELPER_ENABLED_ENV] === '1' || argv.includes(OUTPUT_HELPER_MODE_ARG);
}

/**
 * Whether the end of the helper's standard input means that its parent is gone: only where neither a message channel
 * nor the parent's process id would tell.
 */
export function shouldMonitorOutputHelperStdin({
  helperMode,
  helperProcessIpc,
  expectedParentPid,
}: {
  helperMode: boolean;
  helperProcessIpc: boolean;
  expectedParentPid: number | null;
}): boolean {
  return helperMode && !helperProcessIpc && !Number.isFinite(expectedParentPid);
}
