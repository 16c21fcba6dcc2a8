import { afterEach, expect, test, vi } from 'vitest';
import { mount, remount } from '../../mount.fixture';
import { SourceNotice } from './SourceNotice';

afterEach(() => void vi.useRealTimers());

test('each line has its own time to be read, also one of the same kind', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const onTimeout = vi.fn();
  // Wherever the test before has left the pointer, it holds no line.
  const say = (message: string) => (
    <div style={{ pointerEvents: 'none' }}>
      <SourceNotice
        notice={{ id: 'undo', message, action: null, timeoutMs: 8000 }}
        onAction={() => {}}
        onTimeout={onTimeout}
      />
    </div>
  );
  const element = await mount(say('Stopped the song'));
  vi.advanceTimersByTime(6000);
  await remount(element, say('Stopped the microphone'));
  vi.advanceTimersByTime(6000);
  expect(onTimeout).not.toHaveBeenCalled();
  vi.advanceTimersByTime(2000);
  expect(onTimeout).toHaveBeenCalledExactlyOnceWith('undo');
});
