/** Which fields of the output status each of its writers may set, by their dotted paths. */
export type StatusOwnershipMap = Readonly<Record<string, readonly string[]>>;

/**
 * These names stand alone, without a dot, so each is a field of the status itself. They are spread
 * into the runtime slice below. `helperRunning` is absent because the helper slice owns it, and
 * listing it here too would be an overlap.
 */
const TOP_LEVEL_RUNTIME_FIELDS = Object.freeze([
  'sessionKind',
  'transportKind',
  'pathKind',
  'fallbackActive',
  'failureReason',
  'transport',
  'supported',
  'performSupported',
  'performUnavailableReason',
  'enabledSinks',
  'previewEnabled',
  'resolutionPreset',
  'qualityPreset',
  'customTargetFps',
  'structureExport',
  'directDisplay',
  'authoritativeSessionMode',
  'externalHelperSessionRequested',
  'transportOutputConfigured',
  'programOutputConfigured',
  'programOutputActive',
  'rendererEligible',
  'runtimeAuthorityHost',
  'renderMode',
  'runtimeActive',
  'runtimeConnected',
  'runtimeReady',
  'runtimeBootstrapped',
  'runtimePhase',
  'publishActive',
  'activeSinks',
  'frameSize',
  'serverName',
  'serverDescriptionHandle',
  'hasClients',
  'error',
] as const);

/**
 * The diagnostics record is shared out child by child. No slice lists plain `diagnostics`, since
 * that path would cover all the children and collide with their owners.
 */
export const OUTPUT_STATUS_SLICE_OWNERSHIP_MAP = Object.freeze({
  runtime: Object.freeze([
    ...TOP_LEVEL_RUNTIME_FIELDS,
    'diagnostics.runtime',
    'diagnostics.transport',
    'diagnostics.sinks',
    'diagnostics.nativePublisher',
    'diagnostics.authoritativeSession',
    'diagnostics.sourceLiveState',
    'diagnostics.programDelivery',
  ]),
  preview: Object.freeze(['diagnostics.previewReceiver']),
  monitor: Object.freeze(['diagnostics.programMonitor']),
  coordinator: Object.freeze(['diagnostics.coordinator']),
  helper: Object.freeze(['helperRunning', 'diagnostics.helperDemand']),
  operatorTopology: Object.freeze(['diagnostics.operatorTopology']),
}) satisfies StatusOwnershipMap;

/** Two writers of one field would undo each other's work for good, so a map that allows it is refused. */
export function validateOwnershipMap(ownershipMap: StatusOwnershipMap): void {
  // Holds the paths accepted so far, from all slices together. A path repeated or nested within
  // one slice is therefore refused as well, and the message then names that slice twice.
  const owners: { owner: string; path: string }[] = [];
  for (const [slice, paths] of Object.entries(ownershipMap)) {
    if (!Array.isArray(paths) || paths.length === 0) {
      throw new Error(`Output status slice "${slice}" must declare owned fields.`);
    }
    for (const path of paths) {
      if (typeof path !== 'string' || path === '') {
        throw new Error(`Output status slice "${slice}" has an invalid path.`);
      }
      // The added dot makes the comparison go by whole steps. `transport` and `transportKind` may
      // coexist, as `transportKind.` doesn't start with `transport.`, whereas `diagnostics` and
      // `diagnostics.runtime` clash in whichever order they come. Equal paths clash too.
      const other = owners.find(
        (earlier) => `${path}.`.startsWith(`${earlier.path}.`) || `${earlier.path}.`.startsWith(`${path}.`),
      );
      if (other) {
        throw new Error(
          `Output status ownership overlap between "${other.owner}" and "${slice}" at "${path}".`,
        );
      }
      owners.push({ owner: slice, path });
    }
  }
}
