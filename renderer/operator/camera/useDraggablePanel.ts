import { type MouseEvent, type PointerEvent, useCallback, useEffect, useRef, useState } from 'react';
import { clamp } from '#engine';
import { useWindowPointer } from '../../page/useWindowPointer';

const PANEL_DRAG_THRESHOLD_PX = 4;
const PANEL_DOUBLE_TAP_WINDOW_MS = 280;
const PANEL_DOUBLE_TAP_RADIUS_PX = 24;
/** As much of a panel, which is at home at the top and in the middle, stays in a window that becomes smaller. */
const PANEL_REACH_PX = 64;
const PANEL_INTERACTIVE_SELECTOR =
  'button, input, select, textarea, a, label, summary, [role="button"], [role="link"]';

interface Offset {
  readonly x: number;
  readonly y: number;
}
const HOME: Offset = { x: 0, y: 0 };

const isPanelDragTarget = (target: EventTarget, handle: EventTarget) =>
  target instanceof Element ? !target.closest(PANEL_INTERACTIVE_SELECTOR) : target === handle;

/** Lets a panel be dragged aside by its handle, and sent home by a double click or a double tap. */
export function useDraggablePanel() {
  const [dragOffset, setDragOffset] = useState(HOME);
  const [isDragging, setIsDragging] = useState(false);
  /** Where the pointer went down, and where the panel was then. */
  const press = useRef<{ start: Offset; origin: Offset; hasMoved: boolean } | null>(null);
  const lastTap = useRef<(Offset & { timeMs: number }) | null>(null);

  useWindowPointer(
    ({ clientX, clientY }) => {
      const pressed = press.current;
      if (!pressed) return;
      // Whoever lets go outside of the window must find the panel again.
      const x = clamp(clientX, 0, window.innerWidth) - pressed.start.x;
      const y = clamp(clientY, 0, window.innerHeight) - pressed.start.y;
      if (!pressed.hasMoved && Math.max(Math.abs(x), Math.abs(y)) < PANEL_DRAG_THRESHOLD_PX) return;
      pressed.hasMoved = true;
      setIsDragging(true);
      setDragOffset({ x: pressed.origin.x + x, y: pressed.origin.y + y });
    },
    () => {
      press.current = null;
      setIsDragging(false);
    },
  );

  useEffect(() => {
    const keepInReach = () =>
      setDragOffset(({ x, y }) => ({
        x: clamp(x, -window.innerWidth / 2, window.innerWidth / 2),
        y: Math.min(y, Math.max(0, window.innerHeight - PANEL_REACH_PX)),
      }));
    window.addEventListener('resize', keepInReach);
    return () => window.removeEventListener('resize', keepInReach);
  }, []);

  const resetDragOffset = useCallback(() => {
    press.current = null;
    lastTap.current = null;
    setIsDragging(false);
    setDragOffset(HOME);
  }, []);

  return {
    dragOffset,
    isDragging,
    resetDragOffset,
    handlePointerDown({ button, target, currentTarget, clientX, clientY }: PointerEvent) {
      if (button !== 0 || !isPanelDragTarget(target, currentTarget)) return;
      press.current = { start: { x: clientX, y: clientY }, origin: dragOffset, hasMoved: false };
    },
    handlePointerUp({ pointerType, target, currentTarget, clientX: x, clientY: y, timeStamp }: PointerEvent) {
      if (pointerType === 'mouse' || press.current?.hasMoved || !isPanelDragTarget(target, currentTarget))
        return;
      const previous = lastTap.current;
      const isDoubleTap =
        previous !== null &&
        timeStamp - previous.timeMs <= PANEL_DOUBLE_TAP_WINDOW_MS &&
        Math.hypot(x - previous.x, y - previous.y) <= PANEL_DOUBLE_TAP_RADIUS_PX;
      if (isDoubleTap) resetDragOffset();
      else lastTap.current = { x, y, timeMs: timeStamp };
    },
    handleDoubleClick({ target, currentTarget }: MouseEvent) {
      if (isPanelDragTarget(target, currentTarget)) setDragOffset(HOME);
    },
  };
}
