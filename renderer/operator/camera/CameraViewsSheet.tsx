import { useState } from 'react';
import type { CameraPose } from '#engine';
import { useArmed } from '../../page/useArmed';
import { formatCameraViewCoordinates } from './cameraCoordinates';
import { CAMERA_VIEW_NAME_LENGTH, isCameraViewActive } from './cameraViews';
import { useCameraViews } from './useCameraViews';

const CAMERA_VIEW_DELETE_ARM_MS = 3000;

/** Keeps the view on the screen under a name, and brings saved ones back. */
export function CameraViewsSheet({
  readCurrentPose,
  onSelectPose,
}: {
  readCurrentPose: () => CameraPose | null;
  onSelectPose: (pose: CameraPose) => void;
}) {
  const { views, writeFailed, saveView, deleteView } = useCameraViews();
  const [text, setText] = useState('');
  const [armed, setArmed] = useArmed<string>(CAMERA_VIEW_DELETE_ARM_MS);
  const name = text.trim();
  const replaces = views.some((view) => view.name === name);
  const pose = readCurrentPose();
  return (
    <section aria-label="Camera views" className="camera-views panel" role="dialog">
      <form
        className="camera-views-save"
        onSubmit={(event) => {
          event.preventDefault();
          if (name && saveView(name, readCurrentPose())) setText('');
        }}
      >
        <input
          aria-label="View name"
          autoComplete="off"
          maxLength={CAMERA_VIEW_NAME_LENGTH}
          onChange={(event) => setText(event.target.value)}
          placeholder="Name this view"
          value={text}
        />
        <button
          aria-disabled={!name}
          aria-label={replaces ? `Replace ${name}` : 'Save current view'}
          className="text-button"
          type="submit"
        >
          {replaces ? 'Replace' : 'Save'}
        </button>
      </form>
      {writeFailed && (
        <p className="camera-alert" role="alert">
          Couldn’t save views on this device. Free up storage and try again.
        </p>
      )}
      <hr />
      <ul aria-label="Saved views">
        {views.length === 0 && <li className="camera-views-empty">No saved views yet.</li>}
        {views.map((view) => {
          const isArmed = armed === view.name;
          return (
            <li data-active={isCameraViewActive(pose, view) || undefined} key={view.name}>
              <button
                className="camera-view"
                onClick={() => {
                  setArmed(null);
                  onSelectPose(view.pose);
                }}
                type="button"
              >
                <span>{view.name}</span>
                <small>{formatCameraViewCoordinates(view.pose.position)}</small>
              </button>
              <button
                aria-label={`${isArmed ? 'Confirm delete' : 'Delete'} ${view.name}`}
                className="camera-view-delete"
                data-armed={isArmed || undefined}
                onClick={() => {
                  setArmed(isArmed ? null : view.name);
                  if (isArmed) deleteView(view.name);
                }}
                type="button"
              >
                {isArmed ? 'Delete' : '×'}
              </button>
            </li>
          );
        })}
      </ul>
    </section>
  );
}
