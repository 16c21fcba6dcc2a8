import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { mount } from '../../mount.fixture';
import { MarqueeLabel } from './MarqueeLabel';
import SOURCE_PICKER_CSS from './sourcePicker.css?inline';

test('a name that is shown whole again stops moving, and shows its first letter', async () => {
  const page = await mount(
    <>
      <style>{SOURCE_PICKER_CSS}</style>
      <div style={{ display: 'grid', width: 60 }}>
        <MarqueeLabel testId="name" text="Every instrument of the orchestra" />
      </div>
    </>,
  );
  const name = page.querySelector<HTMLElement>('[data-testid="name"]')!;
  const readHidden = () =>
    name.getBoundingClientRect().left - name.firstElementChild!.getBoundingClientRect().left;
  await userEvent.hover(name);
  await expect.poll(readHidden, { timeout: 5000 }).toBeGreaterThan(5);

  name.parentElement!.style.width = '2000px';
  await expect.poll(readHidden, { timeout: 5000 }).toBe(0);
  await userEvent.unhover(name);
  await userEvent.hover(name);
  expect(name.getAnimations({ subtree: true })).toEqual([]);
});
