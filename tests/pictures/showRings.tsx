/*
 * Renders rings into a page for pictures of them and waits until they can be seen. Both exported
 * functions draw into the same React root, so what one shows replaces what the other showed. Each
 * then waits for the exact number of rings it has put there.
 */
import { createRef } from 'react';
import { createRoot } from 'react-dom/client';
import { RingFxBoundary } from '../../renderer/operator/ring/RingFxBoundary';
import type { RingFxPresetName, RingFxThemeMode } from '../../renderer/operator/ring/ringPresets';
import { CheckRing } from '../../renderer/update/CheckRing';
import UPDATE_NOTICE_CSS from '../../renderer/update/updateNotice.css?inline';

const GROUND = {
  dark: { background: '#101014', color: '#f8f8f8' },
  light: { background: '#e9e9ee', color: '#1d1d1d' },
};
const root = createRoot(document.body.appendChild(document.createElement('main')));
const button = { font: '500 13px system-ui', color: 'inherit', borderRadius: 999 };

/** Puts controls in liquid metal into the page's top left corner, and resolves once the metal flows. */
export async function showRings(preset: RingFxPresetName, theme: RingFxThemeMode): Promise<void> {
  // The plain box between the two controls; the first ring gets it as the thing to reflect.
  const neighbor = createRef<HTMLDivElement>();
  const look = { preset, theme };
  // The key contains preset and theme, so a change of either mounts new rings instead of updating
  // those already there.
  root.render(
    <div
      id="rings"
      key={`${preset} ${theme}`}
      style={{
        ...GROUND[theme],
        position: 'fixed',
        inset: '0 auto auto 0',
        zIndex: 9,
        display: 'flex',
        gap: 14,
        padding: 24,
      }}
    >
      <RingFxBoundary {...look} fallback="no ring" reflectionTargets={[neighbor]}>
        <button style={{ ...button, padding: '12px 36px' }} type="button">
          {preset}
        </button>
      </RingFxBoundary>
      <div ref={neighbor} style={{ width: 90, border: '1px solid #8884', borderRadius: 12 }} />
      <RingFxBoundary {...look} fallback="no ring" variant="circle">
        <button style={{ ...button, width: 42, height: 42 }} type="button">
          ●
        </button>
      </RingFxBoundary>
    </div>,
  );
  // One ring around the wide button and one around the round one.
  await untilFlowing(2);
}

/** Puts the version there as it looks while an update is searched for, with its ring or without. */
export async function showCheck(hasRing: boolean): Promise<void> {
  root.render(
    <div className="update-notice" style={{ position: 'fixed', inset: '24px auto auto 24px' }}>
      <style>{UPDATE_NOTICE_CSS}</style>
      <button className="update-control" type="button">
        Checking
      </button>
      {hasRing && <CheckRing isChecking />}
    </div>,
  );
  // Without the ring the wait is for none at all, so rings left from an earlier call have to be
  // gone too.
  await untilFlowing(hasRing ? 1 : 0);
}

/**
 * Looks once per animation frame and has no time limit of its own; the caller's limit ends a wait
 * for a ring that does not come.
 */
async function untilFlowing(count: number): Promise<void> {
  // Reads the inline style, not the computed one: a ring counts only once its own element has been
  // given opacity 1.
  const isFlowing = ({ style }: HTMLElement) => style.opacity === '1';
  while ([...document.querySelectorAll<HTMLElement>('.ring-fx-root')].filter(isFlowing).length !== count)
    await new Promise(requestAnimationFrame);
}
