/*
 * Looks into a paint's texture, whose shape is unknown, for a native handle that can be shared.
 * The inspection gives the texture info, the handle and a state that tells which layer was
 * missing, and the diagnostic description builds on that same inspection. Values of the wrong type
 * become null or an empty list instead of throwing.
 */
import type { SharedHandleKind } from '@tessel/vexan';
import { isRecord } from '#engine';

/** A texture's native handle, and where it was found. */
interface SharedTextureCarrier {
  readonly handleKind: SharedHandleKind;
  readonly handle: Uint8Array;
  readonly handlePath: string;
}

/** What a paint's texture has to offer. Only "ok" can be submitted. */
export type SharedTextureState = 'ok' | 'missing-handle' | 'missing-texture-info' | 'missing-texture';

/**
 * The order is the preference: when both fields are filled, ioSurface wins.
 */
const HANDLES = [
  ['ioSurface', 'io-surface'],
  ['ntHandle', 'dxgi-shared-handle'],
] as const;

const textureInfoOf = (texture: unknown) => {
  const textureInfo = isRecord(texture) ? texture.textureInfo : null;
  return isRecord(textureInfo) ? textureInfo : null;
};

/**
 * Takes the texture info, not the texture itself. An empty field is passed over, and null means
 * that no known field held a handle. The handle's own type is asserted here, not checked.
 */
export function normalizeSharedTextureHandle(textureInfo: unknown): SharedTextureCarrier | null {
  const handles = isRecord(textureInfo) ? textureInfo.handle : null;
  if (!isRecord(handles)) return null;
  for (const [field, handleKind] of HANDLES) {
    const handle = handles[field];
    if (handle)
      return { handleKind, handle: handle as Uint8Array, handlePath: `textureInfo.handle.${field}` };
  }
  return null;
}

export function inspectSharedTexture(texture: unknown): {
  readonly textureInfo: Readonly<Record<string, unknown>> | null;
  readonly carrier: SharedTextureCarrier | null;
  readonly textureState: SharedTextureState;
} {
  const textureInfo = textureInfoOf(texture);
  const carrier = normalizeSharedTextureHandle(textureInfo);
  // Goes from the innermost layer outwards, so the state names the deepest one reached: info
  // without a usable handle gives "missing-handle", a texture without info "missing-texture-info",
  // and no texture at all "missing-texture".
  const textureState = carrier
    ? 'ok'
    : textureInfo
      ? 'missing-handle'
      : texture
        ? 'missing-texture-info'
        : 'missing-texture';
  return { textureInfo, carrier, textureState };
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : null);

function describeColorSpace(colorSpace: unknown) {
  if (!isRecord(colorSpace)) return null;
  const { matrix, primaries, range, transfer } = colorSpace;
  return {
    matrix: textOf(matrix),
    primaries: textOf(primaries),
    range: textOf(range),
    transfer: textOf(transfer),
  };
}

/**
 * Width and height must be finite numbers, or the whole rectangle is null. A missing x or y counts
 * as 0, so a bare 1920 by 1080 size becomes a rectangle at 0, 0.
 */
function describeRect(value: unknown) {
  if (!isRecord(value) || !Number.isFinite(value.width) || !Number.isFinite(value.height)) return null;
  const { x, y, width, height } = value as Record<string, number>;
  return { x: x ?? 0, y: y ?? 0, width: width!, height: height! };
}

/** What a paint that can't be published brought, for diagnostics. */
export function describeSharedTexture(texture: unknown) {
  const { textureInfo, carrier } = inspectSharedTexture(texture);
  // Read apart from the carrier, which is null when no known field is filled; the keys listed
  // below then still show what the handle record did contain.
  const handle = isRecord(textureInfo?.handle) ? textureInfo.handle : null;
  const keysOf = (record: object | null) => (record ? Object.keys(record).sort() : []);
  // Goes through the rectangle check for its validation; only width and height are reported
  // further down.
  const codedSize = describeRect(textureInfo?.codedSize);
  return {
    hasTexture: Boolean(texture),
    textureKeys: keysOf(isRecord(texture) ? texture : null),
    hasTextureInfo: textureInfo !== null,
    textureInfoKeys: keysOf(textureInfo),
    handleKeys: keysOf(handle),
    hasIoSurfaceHandle: Boolean(handle?.ioSurface),
    hasNtHandle: Boolean(handle?.ntHandle),
    sharedHandleKind: carrier?.handleKind ?? null,
    sharedHandlePath: carrier?.handlePath ?? null,
    pixelFormat: textOf(textureInfo?.pixelFormat),
    colorSpace: describeColorSpace(textureInfo?.colorSpace),
    codedSize: codedSize && { width: codedSize.width, height: codedSize.height },
    visibleRect: describeRect(textureInfo?.visibleRect),
  };
}
