/*
 * Shows a help text beside its badge on hover or keyboard focus, in a portal on the body. The tip
 * is first rendered hidden so that it has a size, then placed from that size and the badge's
 * position.
 */
import { useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { type FloatingPlacement, useFloatingPlacement } from './useFloatingPlacement';

const GAP_PX = 6;
const MARGIN_PX = 8;

/** A small "?" that explains what stands beside it. */
export function HelpTip({ text }: { text: string }) {
  // The tip is positioned from this element, while its text is also the badge's accessible name;
  // the floating copy is hidden from assistive technology.
  const badgeRef = useRef<HTMLButtonElement>(null);
  const tipRef = useRef<HTMLDivElement>(null);
  const [isShown, setIsShown] = useState(false);
  const place = (badge: HTMLElement): FloatingPlacement => {
    const { left, top, bottom, width } = badge.getBoundingClientRect();
    // Before the tip is mounted its size counts as 0.
    const { offsetWidth = 0, offsetHeight = 0 } = tipRef.current ?? {};
    // With a tip 30 high, a badge at top 50 leaves 50 - 6 - 30 = 14, so it goes above; at top 40
    // just 4 is left, and it goes below.
    const fitsAbove = top - GAP_PX - offsetHeight >= MARGIN_PX;
    // Centred on the badge, then held inside the window. A badge at left 10, 16 wide, with a tip
    // 200 wide gives 10 + 8 - 100 = -82, raised to 8. The left margin is applied last, so a tip
    // wider than the window overflows at the right.
    const rightmost = window.innerWidth - offsetWidth - MARGIN_PX;
    return {
      side: fitsAbove ? 'above' : 'below',
      style: {
        left: Math.max(MARGIN_PX, Math.min(left + width / 2 - offsetWidth / 2, rightmost)),
        top: fitsAbove ? top - GAP_PX - offsetHeight : bottom + GAP_PX,
      },
    };
  };
  const placement = useFloatingPlacement(isShown, badgeRef, place);
  return (
    <>
      <button
        aria-label={text}
        className="control-io-help"
        onBlur={() => setIsShown(false)}
        onFocus={(event) => setIsShown(event.currentTarget.matches(':focus-visible'))}
        onPointerEnter={() => setIsShown(true)}
        // A finger leaves whenever it is lifted.
        onPointerLeave={({ pointerType }) => setIsShown(pointerType === 'touch')}
        ref={badgeRef}
        type="button"
      >
        ?
      </button>
      {isShown &&
        createPortal(
          <div
            aria-hidden="true"
            className="control-io-tip panel"
            ref={tipRef}
            style={placement?.style ?? { visibility: 'hidden' }}
          >
            {text}
          </div>,
          document.body,
        )}
    </>
  );
}
