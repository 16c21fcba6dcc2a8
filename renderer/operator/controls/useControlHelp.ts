import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { useMediaQuery } from '../../page/useMediaQuery';
import { placeTooltip, type TooltipPlacement } from './placeTooltip';

const CONTROL_HELP_OPEN_DELAY_MS = 180;
const CONTROL_HELP_CLOSE_DELAY_MS = 110;
/** The dock at the window's foot tells what is heard and shown, and is never covered. */
const DOCK_ROOM_PX = 80;
const FINE_HOVER_QUERY = '(hover: hover) and (pointer: fine)';

/** What every row's help button tells the sidebar, which owns the one tooltip. */
export interface ControlHelpWiring {
  readonly activeKey: string | null;
  readonly tooltipId: string;
  registerTrigger(key: string, element: HTMLElement | null): void;
  onPointerEnter(key: string): void;
  onPointerLeave(): void;
  onFocus(key: string): void;
  onBlur(): void;
  onPress(key: string): void;
}

/** The one help tooltip of the sidebar: which control it explains, where it stands, and when it goes. */
export function useControlHelp(tooltipId: string) {
  const hasFineHover = useMediaQuery(FINE_HOVER_QUERY);
  const [activeKey, setActiveKey] = useState<string | null>(null);
  const [placement, setPlacement] = useState<TooltipPlacement | null>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const triggers = useRef(new Map<string, HTMLElement>());
  const tooltipRef = useRef<HTMLDivElement>(null);

  /** At most one change is ever on its way. */
  const change = useCallback((key: string | null, delayMs = 0) => {
    clearTimeout(timer.current);
    const apply = () => {
      setActiveKey(key);
      if (key === null) setPlacement(null);
    };
    if (delayMs === 0) apply();
    else timer.current = setTimeout(apply, delayMs);
  }, []);
  const closeNow = useCallback(() => change(null), [change]);
  const closeLater = useCallback(() => change(null, CONTROL_HELP_CLOSE_DELAY_MS), [change]);
  const keepOpen = useCallback(() => clearTimeout(timer.current), []);
  useEffect(() => () => clearTimeout(timer.current), []);

  useLayoutEffect(() => {
    if (activeKey === null) return;
    const measure = () => {
      const trigger = triggers.current.get(activeKey);
      const tooltip = tooltipRef.current;
      if (!trigger || !tooltip) return;
      const next = placeTooltip({
        anchorRect: trigger.getBoundingClientRect(),
        // Its layout size: the entrance animation scales what a bounding rectangle would tell.
        tooltipRect: new DOMRect(0, 0, tooltip.offsetWidth, tooltip.offsetHeight),
        viewportWidth: window.innerWidth,
        viewportHeight: window.innerHeight - DOCK_ROOM_PX,
      });
      setPlacement((current) =>
        current?.left === next.left && current.top === next.top && current.horizontal === next.horizontal
          ? current
          : next,
      );
    };
    const closeOutside = ({ target }: PointerEvent) => {
      const isInside = [triggers.current.get(activeKey), tooltipRef.current].some((element) =>
        element?.contains(target as Node),
      );
      if (!isInside) closeNow();
    };
    measure();
    window.addEventListener('resize', measure);
    window.addEventListener('pointerdown', closeOutside, true);
    return () => {
      window.removeEventListener('resize', measure);
      window.removeEventListener('pointerdown', closeOutside, true);
    };
  }, [activeKey, closeNow]);

  const wiring = useMemo<ControlHelpWiring>(
    () => ({
      activeKey,
      tooltipId,
      registerTrigger(key, element) {
        if (element) triggers.current.set(key, element);
        else triggers.current.delete(key);
      },
      onPointerEnter(key) {
        if (hasFineHover) change(key, CONTROL_HELP_OPEN_DELAY_MS);
      },
      onPointerLeave() {
        if (hasFineHover) closeLater();
      },
      onFocus: change,
      onBlur: closeLater,
      onPress(key) {
        change(hasFineHover || key !== activeKey ? key : null);
      },
    }),
    [activeKey, tooltipId, hasFineHover, change, closeLater],
  );

  return { wiring, activeKey, placement, tooltipRef, keepOpen, closeLater, closeNow };
}
