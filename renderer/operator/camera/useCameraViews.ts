import { useSyncExternalStore } from 'react';
import { type CameraViewsStore, createCameraViewsStore } from './cameraViews';

let pageViews: CameraViewsStore | null = null;

/** The page's one store of saved views, made when somebody first looks. */
export function useCameraViews() {
  pageViews ??= createCameraViewsStore();
  const { getSnapshot, subscribe, saveView, deleteView } = pageViews;
  return { ...useSyncExternalStore(subscribe, getSnapshot), saveView, deleteView };
}
