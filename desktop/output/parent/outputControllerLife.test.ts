import { expect, test } from 'vitest';
import { createDeferred } from '#engine';
import { createOutputControllerLife } from './outputControllerLife';

test('there is never more than one controller, and none when the application ends', async () => {
  const ends = [createDeferred(), createDeferred()];
  let made = 0;
  let stopping = false;
  const life = createOutputControllerLife({
    create: () => {
      const end = ends[made++]!;
      return { number: made, dispose: () => end.promise };
    },
    findRefusal: () => (stopping ? 'output-runtime-stopping' : null),
  });
  const first = await life.ensure();
  expect(await life.ensure()).toBe(first);

  const ended = life.dispose();
  const next = life.ensure();
  await Promise.resolve();
  expect(made).toBe(1);
  ends[0]!.resolve();
  await ended;
  expect(await next).toMatchObject({ number: 2 });

  const failed = expect(life.dispose()).rejects.toThrow('It would not end.');
  const late = expect(life.ensure()).rejects.toMatchObject({ code: 'output-runtime-stopping' });
  stopping = true;
  ends[1]!.reject(new Error('It would not end.'));
  await Promise.all([failed, late]);
  expect([life.get(), made]).toEqual([null, 2]);
  await life.dispose();
});
