import { areCameraPosesNear, type CameraPose, isRecord, normalizeStoredCameraPose } from '#engine';
import { STORAGE_NAME } from '#identity';
import {
  followLoss,
  getPageStorage,
  type PageStorage,
  readStoredJson,
  writeStoredJson,
} from '../../page/pageStorage';

export const CAMERA_VIEWS_STORAGE_KEY = `${STORAGE_NAME}:camera-views`;
export const CAMERA_VIEW_NAME_LENGTH = 40;

/** A camera pose with a name, kept on this machine. */
interface CameraView {
  readonly name: string;
  /** Milliseconds since the epoch. */
  readonly createdAt: number;
  readonly pose: CameraPose;
}
/** Newest first, each name once. */
type CameraViewList = readonly CameraView[];

interface CameraViewsSnapshot {
  readonly views: CameraViewList;
  readonly writeFailed: boolean;
}

export interface CameraViewsStore {
  getSnapshot(): CameraViewsSnapshot;
  subscribe(listener: () => void): () => void;
  /** Whether the view was written. One of the same name makes place. */
  saveView(name: string, pose: unknown): boolean;
  deleteView(name: string): boolean;
  dispose(): void;
}

function normalizeCameraViewName(value: unknown): string {
  return typeof value === 'string' ? value.trim().slice(0, CAMERA_VIEW_NAME_LENGTH) : '';
}

function normalizeCameraView(entry: unknown): CameraView | null {
  if (!isRecord(entry)) return null;
  const name = normalizeCameraViewName(entry.name);
  const pose = normalizeStoredCameraPose(entry.pose);
  if (!name || !pose) return null;
  return { name, createdAt: Number.isFinite(entry.createdAt) ? (entry.createdAt as number) : 0, pose };
}

export function readCameraViews(storage: PageStorage | null): CameraView[] {
  const stored = readStoredJson(storage, CAMERA_VIEWS_STORAGE_KEY);
  if (!Array.isArray(stored)) return [];
  const views = stored.map(normalizeCameraView).filter((view) => view !== null);
  return views.filter(({ name }, index) => views.findIndex((view) => view.name === name) === index);
}

function removeCameraView(list: CameraViewList, name: string): CameraViewList {
  return list.filter((view) => view.name !== name);
}

/** The same list when the name or the pose is of no use. */
function addCameraView(list: CameraViewList, name: string, pose: unknown, now = Date.now()): CameraViewList {
  const view = normalizeCameraView({ name, pose, createdAt: now });
  return view ? [view, ...removeCameraView(list, view.name)] : list;
}

export const isCameraViewActive = (pose: unknown, view: CameraView) => areCameraPosesNear(pose, view.pose);

/** The saved views of this machine, in step with what other pages save. */
export function createCameraViewsStore({
  storage = getPageStorage(),
}: {
  storage?: PageStorage | null;
} = {}): CameraViewsStore {
  const listeners = new Set<() => void>();
  let snapshot: CameraViewsSnapshot = Object.freeze({ views: readCameraViews(storage), writeFailed: false });

  const publish = (next: CameraViewsSnapshot) => {
    snapshot = Object.freeze(next);
    for (const listener of [...listeners]) listener();
  };
  /** Another page may have changed the list in the meantime. */
  const readList = () => (storage ? readCameraViews(storage) : snapshot.views);
  const write = (views: CameraViewList) => {
    const written = writeStoredJson(storage, CAMERA_VIEWS_STORAGE_KEY, views);
    publish({ views: written ? views : snapshot.views, writeFailed: !written });
    if (written) followLoss((writeFailed) => snapshot.views === views && publish({ views, writeFailed }));
    return written;
  };
  const followOtherPages = ({ key }: StorageEvent) => {
    if (key === CAMERA_VIEWS_STORAGE_KEY || key === null) publish({ ...snapshot, views: readList() });
  };
  if (storage) window.addEventListener('storage', followOtherPages);

  return {
    getSnapshot: () => snapshot,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    saveView(name, pose) {
      const list = readList();
      const added = addCameraView(list, name, pose);
      return added !== list && write(added);
    },
    deleteView: (name) => write(removeCameraView(readList(), name)),
    dispose() {
      if (storage) window.removeEventListener('storage', followOtherPages);
      listeners.clear();
    },
  };
}
