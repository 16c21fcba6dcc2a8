import { expect, test, vi } from 'vitest';
import { createRequestLedger } from './requestLedger';
import { createStageCommands } from './stageCommands';

test('of a view that is none there is nothing to tell', async () => {
  const postStatus = vi.fn();
  const view = { cutCamera: vi.fn() };
  const { apply } = createStageCommands({
    requests: createRequestLedger(),
    live: { read: () => ({ requestId: null, settled: true }) },
    view,
    requestRender() {},
    postStatus,
  } as never);
  const point = (requestId: number, cameraIntent: unknown) => {
    const commandId = `camera:${requestId}`;
    const command = { commandType: 'camera:apply-state', domain: 'camera', requestId, commandId };
    return apply({ ...command, payload: { cameraIntent } } as never);
  };
  await point(1, { mode: 'explicit', pose: 5 });
  expect(postStatus).not.toHaveBeenCalled();
  await point(2, { mode: 'automatic' });
  expect([view.cutCamera, postStatus].map(({ mock }) => mock.calls.length)).toEqual([1, 1]);
});
