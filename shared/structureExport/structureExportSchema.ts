import { table } from '#engine';

/** What a receiver of the structure stream can rely on; any change of it takes another schema version. */
export const STRUCTURE_EXPORT_OSC_SCHEMA = table({
  schemaVersion: 5,
  appName: 'Tessel',
  transport: 'osc-structure',
  /** Smaller than what any network splits. */
  maxDatagramBytes: 1200,
  pageBytes: 960,
  maxPayloadBytes: 2 ** 22,
  payloadEncoding: 'tessel-full-model-le-v1',
  integrity: 'sha256',
  addresses: table({
    hello: '/tessel/hello',
    clear: '/tessel/v5/clear',
    topology: table({
      begin: '/tessel/v5/topology/begin',
      chunk: '/tessel/v5/topology/chunk',
      end: '/tessel/v5/topology/end',
    }),
    state: table({
      begin: '/tessel/v5/state/begin',
      chunk: '/tessel/v5/state/chunk',
      end: '/tessel/v5/state/end',
    }),
  }),
});

/** One payload as it travels, with the SHA-256 of all its bytes in lower-case hexadecimal digits. */
export interface StructureExportEnvelope {
  readonly payload: Uint8Array<ArrayBuffer>;
  readonly digest: string;
}
