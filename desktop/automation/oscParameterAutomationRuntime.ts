import { readErrorMessage } from '#engine';
import {
  DEFAULT_PARAMETER_AUTOMATION_CONFIG,
  normalizeParameterAutomationConfig,
  normalizePerformerOscAutomationCommand,
  type OscMessage,
  type OscState,
  type ParameterAutomationCommand,
  type ParameterAutomationConfig,
  type ParameterAutomationControllerValues,
  type ParameterAutomationStatus,
  type Timers,
} from '#shared';
import { createCommandPacer } from './commandPacer';
import type { FindAddress } from './hostAddress';
import { readLanAddresses, watchLanAddresses } from './lanAddresses';
import { describeMidiConfig, mergeMidiStatusReport } from './midiStatusReport';
import { createOscControllerOutput } from './oscControllerOutput';
import { type OpenOscPort, type OscPort, openOscPort } from './oscPort';
import { createOscQueryBonjourAdvertiser } from './oscQueryAdvertiser';
import { createOscQueryParameterAutomationServer } from './oscQueryServer';

/** After these a socket is of no use any more. */
const FATAL_UDP_ERROR_CODES: ReadonlySet<string> = new Set([
  'EACCES',
  'EADDRINUSE',
  'EADDRNOTAVAIL',
  'EINVAL',
  'EPERM',
]);

const HIGHEST_PORT = 65535;

type OscConfig = ParameterAutomationConfig['osc'];

const getOscBindHost = ({ advertiseOnLocalNetwork, listenHost }: OscConfig) =>
  advertiseOnLocalNetwork ? '0.0.0.0' : listenHost;
const getOscPublicHost = ({ advertiseOnLocalNetwork, listenHost }: OscConfig) =>
  (advertiseOnLocalNetwork && readLanAddresses()[0]?.address) || listenHost;
const getOscQueryPort = ({ listenPort }: OscConfig) =>
  listenPort === HIGHEST_PORT ? HIGHEST_PORT - 1 : listenPort + 1;

/** What the port has to be opened anew for. */
const getOscRuntimeSignature = ({ osc }: ParameterAutomationConfig) =>
  JSON.stringify([osc.enabled, osc.listenHost, osc.listenPort, osc.advertiseOnLocalNetwork]);
/** What makes the controller that gets feedback another one. */
const getOscOutputSignature = ({ osc }: ParameterAutomationConfig) =>
  JSON.stringify([osc.enabled, osc.outputEnabled, osc.outputHost, osc.outputPort]);

/**
 * Lets OSC controllers play Tessel: what they send becomes commands, paced so that a window can follow, and what the
 * controls stand at goes back to them. It opens nothing until it is configured.
 */
export interface OscParameterAutomationRuntime {
  /** Merges a change into the settings and applies it. A port that is opened anew is ready a little later. */
  configure(next: unknown): ParameterAutomationStatus;
  getConfig(): ParameterAutomationConfig;
  getStatus(): ParameterAutomationStatus;
  /** Takes in how the MIDI runtime of the main window stands. */
  reportMidiStatus(report: unknown): ParameterAutomationStatus;
  /** Tells the controller what is new, and returns how many messages that took. */
  reportControllerValues(values: ParameterAutomationControllerValues): number;
  flush(): ParameterAutomationStatus;
  /** Settles once the local network knows as well. */
  dispose(): Promise<void>;
}

export function createOscParameterAutomationRuntime({
  initialConfig,
  publishCommand = () => {},
  onStatusChange = () => {},
  now = () => performance.now(),
  setTimer = setTimeout,
  clearTimer = (timer) => clearTimeout(timer as NodeJS.Timeout),
  openPort = openOscPort,
  findAddress,
  createOscQueryServer = createOscQueryParameterAutomationServer,
  createBonjourAdvertiser = createOscQueryBonjourAdvertiser,
}: Partial<Timers> & {
  initialConfig?: unknown;
  publishCommand?(command: ParameterAutomationCommand): void;
  /** Called after every change, up to thousands of times a second; `getStatus` says what the status is now. */
  onStatusChange?(): void;
  now?(): number;
  openPort?: OpenOscPort;
  findAddress?: FindAddress;
  createOscQueryServer?: typeof createOscQueryParameterAutomationServer;
  createBonjourAdvertiser?: typeof createOscQueryBonjourAdvertiser;
} = {}): OscParameterAutomationRuntime {
  let config = normalizeParameterAutomationConfig(initialConfig, DEFAULT_PARAMETER_AUTOMATION_CONFIG);
  let port: OscPort | null = null;
  /** Of the port that counts; events of any other come too late. */
  let openingToken = 0;
  let sequence = 0;
  let stopWatchingLan = () => {};

  let oscState: OscState = 'disabled';
  let counters = {
    acceptedCommandCount: 0,
    rejectedCommandCount: 0,
    coalescedCommandCount: 0,
    lastAcceptedKey: null as string | null,
    lastRejectionReason: null as string | null,
    lastErrorMessage: null as string | null,
  };
  let midi: ParameterAutomationStatus['midi'] = {
    ...describeMidiConfig(config),
    portState: null,
    connection: null,
    inputCount: 0,
    inputs: [],
    outputState: 'disabled',
    outputCount: 0,
    outputs: [],
    acceptedCommandCount: 0,
    rejectedCommandCount: 0,
    lastErrorName: null,
    lastErrorMessage: null,
    outputErrorName: null,
    outputErrorMessage: null,
    pickupPendingKey: null,
  };

  const pacer = createCommandPacer({
    setTimer,
    clearTimer,
    readPeriodMs: () => Math.max(1, Math.round(1000 / config.maxDispatchHz)),
    publishCommand,
  });
  const output = createOscControllerOutput({
    now,
    setTimer,
    clearTimer,
    findAddress,
    onStatusChange,
    send: (packet, address, outputPort, onSent) => port?.send(packet, address, outputPort, onSent),
  });
  const advertiser = createBonjourAdvertiser({ publishStatus: onStatusChange });
  const queryServer = createOscQueryServer({
    publishStatus({ state }) {
      if (state === 'error') withdraw('error');
      onStatusChange();
    },
  });

  function getStatus(): ParameterAutomationStatus {
    const { osc } = config;
    const publicHost = getOscPublicHost(osc);
    const query = queryServer.getStatus();
    return {
      config,
      osc: {
        state: oscState,
        listenHost: getOscBindHost(osc),
        listenPort: osc.listenPort,
        publicHost,
        advertiseOnLocalNetwork: osc.advertiseOnLocalNetwork,
        output: { ...output.getStatus(), targetHost: osc.outputHost, targetPort: osc.outputPort },
        query: {
          state: query.state,
          listenHost: getOscBindHost(osc),
          listenPort: getOscQueryPort(osc),
          publicHost,
          advertise: advertiser.getStatus(),
          lastErrorMessage: query.lastErrorMessage,
        },
      },
      midi,
      ...counters,
    };
  }

  // ------------------------------------------------------------------------------------------------- the port

  function openOutput() {
    const { outputEnabled, outputHost, outputPort } = config.osc;
    if (outputEnabled && oscState === 'ready') output.open({ host: outputHost, port: outputPort });
    else output.close('disabled');
  }

  function reject(reason: string) {
    counters = {
      ...counters,
      rejectedCommandCount: counters.rejectedCommandCount + 1,
      lastRejectionReason: reason,
    };
    onStatusChange();
  }

  function handleMessage(message: OscMessage) {
    if (output.isEcho(message)) return;
    const { persistMode } = config;
    const result = normalizePerformerOscAutomationCommand(message, {
      sequence: ++sequence,
      persistMode,
      receivedAtMs: now(),
    });
    if (!result.ok) {
      reject(result.reason);
      return;
    }
    output.noteInput(message);
    const replaced = pacer.enqueue(result.command);
    counters = {
      ...counters,
      acceptedCommandCount: counters.acceptedCommandCount + 1,
      coalescedCommandCount: counters.coalescedCommandCount + (replaced ? 1 : 0),
      lastAcceptedKey: result.command.key,
      lastRejectionReason: null,
    };
    onStatusChange();
  }

  /** Tells the local network where to find the address space. */
  function announce() {
    const { osc } = config;
    advertiser.open({
      enabled: osc.advertiseOnLocalNetwork,
      queryPort: getOscQueryPort(osc),
      oscHost: getOscPublicHost(osc),
      oscPort: osc.listenPort,
    });
  }
  function withdraw(nextState: OscState) {
    stopWatchingLan();
    advertiser.close(nextState);
  }

  function closePort(nextState: OscState, lastErrorMessage: string | null = null) {
    openingToken++;
    pacer.drop();
    const closing = port;
    port = null;
    try {
      closing?.close();
    } finally {
      queryServer.close(nextState);
      withdraw(nextState);
      oscState = nextState;
      output.close(nextState, lastErrorMessage);
      counters = { ...counters, lastErrorMessage };
      onStatusChange();
    }
  }

  function openOsc() {
    const token = ++openingToken;
    const whileCurrent =
      <Args extends unknown[]>(handle: (...args: Args) => void) =>
      (...args: Args) => {
        if (token === openingToken) handle(...args);
      };
    const { osc } = config;
    oscState = 'opening';
    port = openPort(
      { host: getOscBindHost(osc), port: osc.listenPort },
      {
        onReady: whileCurrent(() => {
          oscState = 'ready';
          counters = { ...counters, lastErrorMessage: null };
          openOutput();
          queryServer.open({
            listenHost: getOscBindHost(osc),
            listenPort: getOscQueryPort(osc),
            oscPort: osc.listenPort,
          });
          announce();
          if (osc.advertiseOnLocalNetwork) stopWatchingLan = watchLanAddresses(announce);
        }),
        onMessage: whileCurrent(handleMessage),
        onError: whileCurrent((error) => {
          const message = readErrorMessage(error);
          if (oscState !== 'ready' || FATAL_UDP_ERROR_CODES.has(error.code ?? '')) {
            closePort('error', message);
            return;
          }
          counters = { ...counters, lastErrorMessage: message };
          reject('osc-decode-error');
        }),
      },
    );
    onStatusChange();
  }

  return {
    configure(next) {
      const before = { runtime: getOscRuntimeSignature(config), output: getOscOutputSignature(config) };
      config = normalizeParameterAutomationConfig(next, config);
      const { selectedInputId, mappingCount } = describeMidiConfig(config);
      midi = { ...midi, selectedInputId, mappingCount };
      const isWanted = config.osc.enabled;
      const isUnchanged = before.runtime === getOscRuntimeSignature(config);
      if (!isUnchanged || isWanted !== (port !== null)) {
        if (port || !isWanted) closePort(isWanted ? 'closed' : 'disabled');
        if (isWanted) openOsc();
      } else if (before.output !== getOscOutputSignature(config)) openOutput();
      onStatusChange();
      return getStatus();
    },
    getConfig: () => config,
    getStatus,
    reportMidiStatus(report) {
      midi = mergeMidiStatusReport(midi, report, config);
      onStatusChange();
      return getStatus();
    },
    reportControllerValues: output.reportValues,
    flush() {
      pacer.flush();
      return getStatus();
    },
    dispose() {
      closePort('closed');
      return advertiser.whenWithdrawn();
    },
  };
}
