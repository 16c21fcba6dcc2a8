/*
 * Mounts the whole scene root with a real controls store and watches its renders through a
 * Profiler. It holds the root to a division of work: frames and a control such as densityGain
 * reach the picture without React, while the background color does cause a render.
 */
import { Profiler, useState } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { normalizeLiveInputRuntimeStatus } from '#engine';
import { type LiveInputRuntime, LiveInputRuntimeContext } from '../../audio/runtime/audioRuntimeContexts';
import { mount } from '../../mount.fixture';
import { ControlsStoreProvider } from '../../state/controlsContext';
import { type ControlsStore, createControlsStore } from '../../state/controlsStore';
import { VisualizerSceneRoot, type VisualizerSceneRootProps } from './VisualizerSceneRoot';

let store: ControlsStore;
const renders = vi.fn();
const setIsEngineReady = vi.fn();

/**
 * Supplies the live input context that the root requires, with the input kept at 'idle'.
 */
function Window(props: VisualizerSceneRootProps) {
  const [liveInputRuntimeStatus, setLiveInputRuntimeStatus] = useState(() =>
    normalizeLiveInputRuntimeStatus({}),
  );
  const [actions] = useState(() => ({ setIsEngineReady, resetAudioSession: async () => {} }));
  const liveInput: LiveInputRuntime = {
    ...actions,
    liveInputUiState: 'idle',
    liveInputErrorCode: 'none',
    liveInputRuntimeStatus,
    setLiveInputRuntimeStatus,
  };
  return (
    <LiveInputRuntimeContext value={liveInput}>
      <ControlsStoreProvider store={store}>
        <Profiler id="root" onRender={renders}>
          <VisualizerSceneRoot {...props} />
        </Profiler>
      </ControlsStoreProvider>
    </LiveInputRuntimeContext>
  );
}

beforeEach(() => {
  store = createControlsStore();
});
afterEach(() => {
  store.dispose();
  localStorage.clear();
  // Restores the flag that the test switches off.
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
});

test('frames and most controls reach the picture without rendering a component', async () => {
  const onFrameState = vi.fn();
  const page = await mount(<Window onFrameState={onFrameState} />);
  // From here on updates come from frames and timers outside act, which React would warn about
  // with the flag on.
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: false });
  const seeFrame = (densityGain: number) =>
    vi.waitFor(() => expect(onFrameState.mock.lastCall?.[0].controls.densityGain).toBe(densityGain), 20_000);
  // The first frame must have arrived before renders are counted.
  await seeFrame(store.controlsRef.current.densityGain);
  // The last thing that happens by itself.
  await vi.waitFor(() => expect(page.querySelector('[data-chrome-hidden]')).not.toBeNull(), 20_000);
  // Forgets the renders of mounting and settling.
  renders.mockClear();
  store.updateControl('densityGain', 1);
  await seeFrame(1);
  expect(renders).not.toHaveBeenCalled();
  // The root's own style is made from this control, so here a render is due, which also proves
  // that the Profiler is counting.
  store.updateControl('outputBackgroundColor', '#112233');
  await vi.waitFor(() => expect(renders).toHaveBeenCalled());
});
