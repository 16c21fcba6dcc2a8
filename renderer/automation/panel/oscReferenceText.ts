/*
 * Builds a plain text that says where to send OSC and where OSCQuery answers, with a few example
 * messages. It works from the settings alone when there is no status yet, and prefers reported
 * values where there are some.
 */
import {
  type ParameterAutomationConfig,
  type ParameterAutomationStatus,
  PARAMETER_AUTOMATION_OSC_QUERY_SERVICE_NAME as SERVICE_NAME,
  PARAMETER_AUTOMATION_OSC_QUERY_SERVICE_FULL_TYPE as SERVICE_TYPE,
} from '#shared';

/** What an operator pastes into another tool, or into a message to whoever runs it. */
export function buildOscReferenceText(
  { osc }: ParameterAutomationConfig,
  status: ParameterAutomationStatus | null,
): string {
  const isPublic = osc.advertiseOnLocalNetwork;
  // `||` passes over empty texts as well as missing ones; the last resort is a placeholder to be
  // replaced by hand.
  const publicHost = status?.osc.query.publicHost || status?.osc.publicHost || 'local-network-host';
  const host = isPublic ? publicHost : osc.listenHost;
  // Without a reported port the next one up is assumed, 9002 for 9001. For 65535 there is none, so
  // it takes 65534.
  const queryPort = status?.osc.query.listenPort || (osc.listenPort < 65535 ? osc.listenPort + 1 : 65534);
  return [
    SERVICE_NAME,
    `OSC UDP: ${host}:${osc.listenPort}`,
    `OSCQuery: http://${host}:${queryPort}`,
    'OSC visual controls: /tessel/control/<key>',
    'OSC camera orbit: /tessel/camera/orbit/<axis>',
    'OSC camera actions: /tessel/camera/orbit/home | center',
    `Controller output: ${osc.outputEnabled ? `${osc.outputHost}:${osc.outputPort}` : 'off'}`,
    isPublic ? `Bonjour: ${SERVICE_TYPE} / ${SERVICE_NAME}` : 'Discovery: local only',
    '',
    'Examples:',
    '/tessel/control/densityGain 0.75',
    '/tessel/control/bloomEnabled 1',
    '/tessel/camera/orbit/azimuth 45',
    '/tessel/camera/orbit/home 1',
  ].join('\n');
}
