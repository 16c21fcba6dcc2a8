import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { BareVisualizer } from '../development/BareVisualizer';

const until = (condition: () => unknown) => vi.waitUntil(condition, { timeout: 100_000, interval: 30 });

test('a surface that follows another page is drawn anew when its size changes', async () => {
  const onFrameState = vi.fn();
  const element = document.body.appendChild(document.createElement('div'));
  element.style.cssText = 'width: 160px; height: 120px';
  const root = createRoot(element);
  root.render(<BareVisualizer audioFeatureAuthorityRole="external-consumer" onFrameState={onFrameState} />);
  const canvas = await until(() => element.querySelector('canvas'));
  const drawnWidth = () =>
    Object.getOwnPropertyDescriptor(HTMLCanvasElement.prototype, 'width')!.get!.call(canvas);
  await until(() => onFrameState.mock.calls.length > 0 && drawnWidth() === 160);
  const before = onFrameState.mock.calls.length;
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(onFrameState).toHaveBeenCalledTimes(before);

  element.style.width = '240px';
  await until(() => drawnWidth() === 240);
  root.unmount();
  element.remove();
}, 300_000);
