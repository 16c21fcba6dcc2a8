import type { ParameterAutomationConfig } from './parameterAutomationConfig';

/** Of the OSC input, its feedback, the OSCQuery server and its announcement alike. "closed" is for a moment or for good. */
export const PARAMETER_AUTOMATION_OSC_STATES = Object.freeze({
  disabled: 'disabled',
  opening: 'opening',
  ready: 'ready',
  error: 'error',
  closed: 'closed',
});
export type OscState = keyof typeof PARAMETER_AUTOMATION_OSC_STATES;

export const PARAMETER_AUTOMATION_MIDI_STATES = Object.freeze({
  disabled: 'disabled',
  permissionNeeded: 'permission-needed',
  opening: 'opening',
  ready: 'ready',
  deviceMissing: 'device-missing',
  unavailable: 'unavailable',
  error: 'error',
});
export type MidiState =
  (typeof PARAMETER_AUTOMATION_MIDI_STATES)[keyof typeof PARAMETER_AUTOMATION_MIDI_STATES];

/** One MIDI port as people choose it. */
export interface MidiPortInfo {
  readonly id: string;
  /** The id, where the device has no name. */
  readonly name: string;
  readonly manufacturer: string | null;
}

/** How the MIDI runtime of the main window stands; its counts are since the page began. */
export interface ParameterAutomationMidiStatus {
  readonly state: MidiState;
  readonly selectedInputId: string | null;
  /** As the platform names them: whether the device is there, and whether its port is open. */
  readonly portState: string | null;
  readonly connection: string | null;
  readonly inputCount: number;
  readonly inputs: readonly MidiPortInfo[];
  readonly outputState: MidiState;
  readonly selectedOutputId: string | null;
  readonly outputCount: number;
  readonly outputs: readonly MidiPortInfo[];
  readonly mappingCount: number;
  readonly acceptedCommandCount: number;
  readonly rejectedCommandCount: number;
  readonly lastErrorName: string | null;
  readonly lastErrorMessage: string | null;
  readonly outputErrorName: string | null;
  readonly outputErrorMessage: string | null;
  /** The control whose controller has not met its value yet. */
  readonly pickupPendingKey: string | null;
}

/** The announcement of the OSCQuery server on the local network. */
export interface OscQueryAdvertiserStatus {
  readonly state: OscState;
  readonly serviceName: string;
  readonly serviceType: string;
  /** The name under which the network knows it, once it does. */
  readonly fqdn: string | null;
  readonly lastErrorMessage: string | null;
}

/** How everything stands that plays Tessel from outside. Every window gets it; the counts at its top are of OSC. */
export interface ParameterAutomationStatus {
  readonly config: ParameterAutomationConfig;
  readonly osc: {
    readonly state: OscState;
    readonly listenHost: string;
    readonly listenPort: number;
    /** Where others send to. */
    readonly publicHost: string;
    readonly advertiseOnLocalNetwork: boolean;
    readonly output: {
      readonly state: OscState;
      readonly targetHost: string;
      readonly targetPort: number;
      readonly sentMessageCount: number;
      readonly lastErrorMessage: string | null;
    };
    readonly query: {
      readonly state: OscState;
      readonly listenHost: string;
      readonly listenPort: number;
      readonly publicHost: string;
      readonly advertise: OscQueryAdvertiserStatus;
      readonly lastErrorMessage: string | null;
    };
  };
  readonly midi: ParameterAutomationMidiStatus;
  readonly acceptedCommandCount: number;
  readonly rejectedCommandCount: number;
  /** Values that a newer one overtook before they were applied. */
  readonly coalescedCommandCount: number;
  readonly lastAcceptedKey: string | null;
  readonly lastRejectionReason: string | null;
  readonly lastErrorMessage: string | null;
}

/** Current values by control key, as the main window reports them for controllers to follow. */
export type ParameterAutomationControllerValues = Readonly<Record<string, unknown>>;
