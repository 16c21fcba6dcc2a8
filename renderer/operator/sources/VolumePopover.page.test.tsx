import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { mount } from '../../mount.fixture';
import { VolumePopover } from './VolumePopover';

const toggleMuted = vi.fn();
const playbackVolume = { volume: 1, muted: false, setVolume() {}, nudgeVolume() {}, toggleMuted };

function Speaker() {
  const [isOpen, setOpen] = useState(false);
  return <VolumePopover onOpenChange={setOpen} open={isOpen} playbackVolume={playbackVolume} />;
}

test('a first tap opens the slider, and every other press mutes, also one without a pointer after a tap', async () => {
  const root = await mount(<Speaker />);
  const press = (pointerType: string) => {
    const init = { pointerType, bubbles: true };
    for (const type of pointerType ? ['pointerdown', 'click'] : ['click'])
      root.querySelector('button')!.dispatchEvent(new PointerEvent(type, init));
  };
  const isOpen = () => root.querySelector('input') !== null;
  press('touch');
  await expect.poll(isOpen).toBe(true);
  expect(toggleMuted).not.toHaveBeenCalled();
  press('touch');
  expect(toggleMuted).toHaveBeenCalledTimes(1);
  document.body.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  await expect.poll(isOpen).toBe(false);
  press('');
  expect([toggleMuted.mock.calls.length, isOpen()]).toEqual([2, false]);
});
