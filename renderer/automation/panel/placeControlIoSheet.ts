/*
 * Works out fixed offsets for the sheet from the button's place in the window.
 */
import type { FloatingPlacement } from './useFloatingPlacement';

const SHEET_WIDTH = '19rem';
const GAP_PX = 8;
const MARGIN_PX = 12;
const LEAST_HEIGHT_PX = 96;

/** Under the show bar, or above it where the window ends too soon. */
export function placeControlIoSheet(button: HTMLElement): FloatingPlacement {
  // Measures the marked edge around the button if there is one, else the button itself.
  const anchor = (button.closest('[data-sheet-edge]') ?? button).getBoundingClientRect();
  const below = window.innerHeight - anchor.bottom - GAP_PX - MARGIN_PX;
  const above = anchor.top - GAP_PX - MARGIN_PX;
  const common = {
    right: Math.max(MARGIN_PX, window.innerWidth - anchor.right),
    width: SHEET_WIDTH,
  };
  // In a window 600 high with an anchor from 500 to 540, 40 remain below and 480 above, so the
  // sheet goes above.
  return below < LEAST_HEIGHT_PX && above > below
    ? {
        side: 'above',
        style: {
          ...common,
          bottom: window.innerHeight - anchor.top + GAP_PX,
          maxHeight: Math.max(0, above),
        },
      }
    : {
        side: 'below',
        style: { ...common, top: anchor.bottom + GAP_PX, maxHeight: Math.max(LEAST_HEIGHT_PX, below) },
      };
}
