import type { Object3D } from 'three/webgpu';
import type { RenderLoopProps } from './renderLoopProps';

export function isSceneGraphAttached(root: Object3D | null | undefined, scene: Object3D): boolean {
  for (let object = root; object; object = object.parent) if (object === scene) return true;
  return !root;
}

/** The logo stands for silence: it shows only while nothing sounds and nothing is about to. */
export function canShowIdleLogo({
  props,
  hasIdleOverlay,
  hasFeatureModel,
  status,
}: {
  props: Pick<
    RenderLoopProps,
    'audioFeatureAuthorityRole' | 'presentationEnabled' | 'suppressRender' | 'liveInputUiState'
  >;
  hasIdleOverlay: boolean;
  hasFeatureModel: boolean;
  status: { readonly isPlaying?: boolean; readonly isLiveInputActive?: boolean } | null;
}): boolean {
  return (
    props.audioFeatureAuthorityRole === 'local-producer' &&
    props.presentationEnabled !== false &&
    !props.suppressRender &&
    hasIdleOverlay &&
    !hasFeatureModel &&
    !status?.isPlaying &&
    !status?.isLiveInputActive &&
    props.liveInputUiState !== 'starting'
  );
}

/** A surface that follows another page has nothing new to draw until a new frame arrives from there. */
export function shouldAdvanceFrame({
  isExternalConsumer,
  hasExternalFrame,
  clockAdvances,
  controlsChanged,
  force,
}: {
  isExternalConsumer: boolean;
  hasExternalFrame: boolean;
  clockAdvances: boolean;
  controlsChanged: boolean;
  force: boolean;
}): boolean {
  if (controlsChanged || force) return true;
  return hasExternalFrame ? clockAdvances : !isExternalConsumer;
}
