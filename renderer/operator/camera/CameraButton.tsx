import { type ComponentProps, useRef } from 'react';

const CAMERA_PRESS_CLICK_WINDOW_MS = 700;

/** Acts as it is pressed rather than as it is let go, so that the camera starts at once. */
export function CameraButton({
  onPress,
  ...rest
}: Omit<ComponentProps<'button'>, 'onClick'> & { onPress: () => void }) {
  const pressedAtMs = useRef(Number.NEGATIVE_INFINITY);
  return (
    <button
      onClick={({ timeStamp }) => {
        const followsPress = timeStamp - pressedAtMs.current <= CAMERA_PRESS_CLICK_WINDOW_MS;
        pressedAtMs.current = Number.NEGATIVE_INFINITY;
        if (!followsPress) onPress();
      }}
      onPointerCancel={() => {
        pressedAtMs.current = Number.NEGATIVE_INFINITY;
      }}
      onPointerDown={({ button, timeStamp }) => {
        if (button !== 0) return;
        pressedAtMs.current = timeStamp;
        onPress();
      }}
      type="button"
      {...rest}
    />
  );
}
