import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { openSoundCheck } from '../testing/soundCheck';
import { AudioRuntimeProvider } from './AudioRuntimeProvider';
import {
  type AudioRuntime,
  type LiveInputRuntime,
  useAudioRuntime,
  useLiveInputRuntime,
} from './audioRuntimeContexts';

let audio: AudioRuntime;
const pictures = new Set<LiveInputRuntime | null>();

function Interface() {
  audio = useAudioRuntime()!;
  return audio.fileName;
}

function Picture() {
  pictures.add(useLiveInputRuntime());
  return null;
}

test('components follow the sound, the picture only what concerns it', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const { session, close } = openSoundCheck();
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () =>
    root.render(
      <AudioRuntimeProvider session={session}>
        <Interface />
        <Picture />
      </AudioRuntimeProvider>,
    ),
  );
  const seen = pictures.size;
  act(() => audio.setShowDeviceMenu(true));
  expect(audio.showDeviceMenu).toBe(true);
  expect(pictures.size).toBe(seen);
  const [picture] = pictures;
  act(() => picture!.setIsEngineReady(true));
  expect(audio.isEngineReady).toBe(true);

  const dispose = vi.spyOn(session, 'dispose');
  act(() => root.unmount());
  expect(dispose).toHaveBeenCalledOnce();
  await close();
  vi.unstubAllGlobals();
});
