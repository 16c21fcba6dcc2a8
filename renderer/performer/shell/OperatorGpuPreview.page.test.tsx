import { useState } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { normalizeLiveInputRuntimeStatus } from '#engine';
import { LiveInputRuntimeContext } from '../../audio/runtime/audioRuntimeContexts';
import { mount } from '../../mount.fixture';
import { ControlsStoreProvider } from '../../state/controlsContext';
import { createControlsStore } from '../../state/controlsStore';
import { OperatorGpuPreview } from './OperatorGpuPreview';

afterEach(() => {
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
  vi.restoreAllMocks();
});

function Preview() {
  const [store] = useState(createControlsStore);
  const [liveInput] = useState(() => ({
    setIsEngineReady() {},
    resetAudioSession: async () => {},
    liveInputUiState: 'idle' as const,
    liveInputErrorCode: 'none' as const,
    liveInputRuntimeStatus: normalizeLiveInputRuntimeStatus({}),
    setLiveInputRuntimeStatus() {},
  }));
  return (
    <LiveInputRuntimeContext value={liveInput}>
      <ControlsStoreProvider store={store}>
        <OperatorGpuPreview
          cameraLocked={false}
          cameraPose={null}
          cameraResetNonce={0}
          canvasId="preview"
          onCameraPoseChange={() => {}}
          onPerformanceHudSnapshotChange={() => {}}
          registerStructureExportSampleReader={() => {}}
          rendering
          streamedCameraPoseRef={{ current: null }}
        />
      </ControlsStoreProvider>
    </LiveInputRuntimeContext>
  );
}

test('a preview that cannot be drawn says so in its place', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(HTMLCanvasElement.prototype, 'getContext').mockReturnValue(null);
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: false });
  const page = await mount(<Preview />);
  await expect.poll(() => page.textContent).toContain('Preview unavailable');
  expect(page.querySelector('canvas')).toBeNull();
});
