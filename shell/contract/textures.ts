import type { Frame } from './pages';

/** How the memory of somebody else's picture is to be read. */
export interface TextureImport {
  /** As a painted texture or another process names it. */
  readonly handle: Uint8Array;
  readonly pixelFormat: 'bgra';
  readonly codedSize: { readonly width: number; readonly height: number };
  readonly colorSpace: {
    readonly primaries: 'bt709';
    readonly transfer: 'srgb';
    readonly matrix: 'rgb';
    readonly range: 'full';
  };
  /** Once: neither this process nor any page uses the picture any more. */
  readonly allReferencesReleased: () => void;
}

/** This process's own hold on an imported picture. */
export interface ImportedTexture {
  release(): void;
}

/** Lends pictures to pages without copying them to each. */
export interface SharedTextures {
  importSharedTexture(texture: TextureImport): ImportedTexture;
  /** Settles when the page has it. The page finds the metadata, plain data, beside the picture. */
  sendSharedTexture(frame: Frame, texture: ImportedTexture, metadata: unknown): Promise<void>;
}
