import { type ComponentProps, useRef } from 'react';

/** A click belongs to the press whose release came just before it, however long that was held. */
const CAMERA_PRESS_CLICK_WINDOW_MS = 700;

/** Acts as it is pressed rather than as it is let go, so that the camera starts at once. */
export function CameraButton({
  onPress,
  ...rest
}: Omit<ComponentProps<'button'>, 'onClick'> & { onPress: () => void }) {
  const releasedAtMs = useRef(Number.NEGATIVE_INFINITY);
  return (
    <button
      onClick={({ timeStamp }) => {
        const followsPress = timeStamp - releasedAtMs.current <= CAMERA_PRESS_CLICK_WINDOW_MS;
        releasedAtMs.current = Number.NEGATIVE_INFINITY;
        if (!followsPress) onPress();
      }}
      onPointerDown={({ button }) => {
        if (button === 0) onPress();
      }}
      onPointerUp={({ button, timeStamp }) => {
        if (button === 0) releasedAtMs.current = timeStamp;
      }}
      type="button"
      {...rest}
    />
  );
}
