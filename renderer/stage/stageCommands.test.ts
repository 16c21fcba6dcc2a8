import { expect, test, vi } from 'vitest';
import { createRequestLedger } from './requestLedger';
import { createStageCommands } from './stageCommands';

test('what is commanded is told at once, but of a view that is none there is nothing to tell', async () => {
  const postStatus = vi.fn();
  const view = { cutCamera: vi.fn(), apply: vi.fn() };
  const { apply } = createStageCommands({
    controlsRef: { current: {} },
    requests: createRequestLedger(),
    live: { read: () => ({ requestId: null, settled: true }) },
    view,
    requestRender() {},
    nextLiveControlVersion: () => 1,
    postStatus,
  } as never);
  const command = (domain: string, commandType: string, requestId: number, payload: unknown) =>
    apply({ domain, commandType, requestId, commandId: `${domain}:${requestId}`, payload } as never);
  const point = (requestId: number, cameraIntent: unknown) =>
    command('camera', 'camera:apply-state', requestId, { cameraIntent });
  await point(1, { mode: 'explicit', pose: 5 });
  expect(postStatus).not.toHaveBeenCalled();
  await point(2, { mode: 'automatic' });
  expect([view.cutCamera, postStatus].map(({ mock }) => mock.calls.length)).toEqual([1, 1]);
  // Its number follows once a frame has shown it.
  await command('controls', 'controls:live-sync', 1, { controls: { densityGain: 2 } });
  expect([view.apply, postStatus].map(({ mock }) => mock.calls.length)).toEqual([1, 2]);
});
