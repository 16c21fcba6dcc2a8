import { act } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { getAudioSession } from '../../audio/getAudioSession';
import { mount, remount } from '../../mount.fixture';
import { LevelMeter } from './LevelMeter';
import { useLevelMeters } from './useLevelMeters';

function Meter({ enabled, onRender }: { enabled: boolean; onRender: () => void }) {
  const { silent, ...registry } = useLevelMeters({ enabled });
  onRender();
  return (
    <>
      <LevelMeter {...registry} />
      <output>{silent ? 'silent' : 'sound'}</output>
    </>
  );
}

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('the meters move without being rendered, and five seconds without a sound are silence', async () => {
  let rms: number | null = 0.04;
  vi.spyOn(getAudioSession(), 'createLevelMeter').mockReturnValue({ readRms: () => rms, dispose() {} });
  vi.useFakeTimers({ toFake: ['requestAnimationFrame', 'cancelAnimationFrame', 'performance'] });
  const onRender = vi.fn();
  const element = await mount(<Meter enabled onRender={onRender} />);
  const wait = (ms: number) => act(async () => vi.advanceTimersByTime(ms));
  const read = () => [
    element.querySelector<HTMLElement>('.level-meter')!.style.getPropertyValue('--level'),
    element.querySelector('output')!.textContent,
  ];
  onRender.mockClear();
  await wait(1000);
  expect(read()).toEqual(['0.320', 'sound']);
  rms = 0.0001;
  await wait(4900);
  expect(read()).toEqual(['0.016', 'sound']);
  expect(onRender).not.toHaveBeenCalled();
  await wait(200);
  expect(read()).toEqual(['0.016', 'silent']);
  rms = null;
  await wait(200);
  expect(read()[1]).toBe('silent');
  rms = 0.00011;
  await wait(200);
  expect(read()[1]).toBe('sound');
  await remount(element, <Meter enabled={false} onRender={onRender} />);
  expect(read()).toEqual(['0.000', 'sound']);
});
