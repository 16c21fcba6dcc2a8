// Pages talk to the output coordinator over message ports: the main window as the one source of the show, each
// stage page as a sink named after where its picture goes.
import type { OutputSink } from '../output/outputStageAddress';

export const OUTPUT_TRANSPORT_ROLE_SOURCE = 'source';
export const OUTPUT_TRANSPORT_ROLE_SINK = 'sink';
type OutputTransportRole = typeof OUTPUT_TRANSPORT_ROLE_SOURCE | typeof OUTPUT_TRANSPORT_ROLE_SINK;

export function buildOutputConnectionKey(role: unknown, sink: string | null = null): string {
  return role === OUTPUT_TRANSPORT_ROLE_SOURCE ? 'source' : `sink:${sink ?? 'unknown'}`;
}

export const OUTPUT_PORT_OPEN_CHANNEL = 'output-port-open';
export const OUTPUT_PORT_CLOSE_CHANNEL = 'output-port-close';
export const OUTPUT_PORT_TRANSFER_CHANNEL = 'output-port-transfer';
export const OUTPUT_STAGE_PRESENTATION_DEMAND_CHANNEL = 'output-stage-presentation-demand';
export const OUTPUT_LOCAL_AUTHORITATIVE_COMMAND_CHANNEL = 'output-local-authoritative-command';
export const OUTPUT_AUTHORITATIVE_BRIDGE_STATUS_CHANNEL = 'output-authoritative-bridge-status';
export const OUTPUT_DEBUG_CHANNEL = 'output-debug';
export const OUTPUT_RENDERER_DIAGNOSTICS_CHANNEL = 'output-renderer-diagnostics';

/** Whom a page asks a port for, or gives one up for. */
export interface OutputPortRequest {
  readonly role: OutputTransportRole;
  readonly sink: OutputSink | null;
}

/** What comes with a port. Of one key, the port of the highest generation counts. */
export interface OutputPortTransfer extends OutputPortRequest {
  readonly key: string;
  readonly generation: number;
}

export const STAGE_READY_MESSAGE_TYPE = 'stage-ready';
export const STAGE_BOOTSTRAP_MESSAGE_TYPE = 'stage-bootstrap';
export const STAGE_BOOTSTRAP_ACK_MESSAGE_TYPE = 'stage-bootstrap-ack';
export const STAGE_RENDERED_MESSAGE_TYPE = 'stage-rendered';
export const OUTPUT_AUTHORITATIVE_BOOTSTRAP_MESSAGE_TYPE = 'output-authoritative-bootstrap';
export const OUTPUT_AUTHORITATIVE_COMMAND_MESSAGE_TYPE = 'output-authoritative-command';
export const OUTPUT_AUTHORITATIVE_STATUS_MESSAGE_TYPE = 'output-authoritative-status';
export const OUTPUT_AUTHORITATIVE_TELEMETRY_MESSAGE_TYPE = 'output-authoritative-telemetry';
export const ACOUSTIC_MODEL_SUBSCRIPTION_MESSAGE_TYPE = 'acoustic-model-subscription';
export const ACOUSTIC_MODEL_EVENT_MESSAGE_TYPE = 'acoustic-model-event';
export const ACOUSTIC_MODEL_ACK_MESSAGE_TYPE = 'acoustic-model-ack';
export const STRUCTURE_EXPORT_PRODUCER_REGISTRATION_MESSAGE_TYPE = 'structure-export-producer-registration';
export const STRUCTURE_EXPORT_SAMPLE_REQUEST_MESSAGE_TYPE = 'structure-export-sample-request';
export const STRUCTURE_EXPORT_SAMPLE_RESPONSE_MESSAGE_TYPE = 'structure-export-sample-response';

/** What crosses a port. Whoever can't use a message ignores it; nothing here is ever answered with an error. */
export interface PortMessage<Payload = unknown> {
  readonly type: string;
  readonly payload: Payload;
}
