type Rect = Pick<DOMRect, 'left' | 'right' | 'top' | 'width' | 'height'>;

/** Where a tooltip stands, and from which corner it grows. */
export interface TooltipPlacement {
  readonly left: number;
  readonly top: number;
  readonly horizontal: 'left' | 'right';
  readonly vertical: 'top' | 'center' | 'bottom';
  readonly transformOrigin: string;
}

const TOOLTIP_GAP_PX = 10;
const TOOLTIP_MARGIN_PX = 8;

/** Beside its anchor, on the side with room, and always inside the window. */
export function placeTooltip({
  anchorRect,
  tooltipRect,
  viewportWidth,
  viewportHeight,
  gap = TOOLTIP_GAP_PX,
  margin = TOOLTIP_MARGIN_PX,
}: {
  anchorRect: Rect;
  tooltipRect: Rect;
  viewportWidth: number;
  viewportHeight: number;
  gap?: number;
  margin?: number;
}): TooltipPlacement {
  const spaceRight = viewportWidth - anchorRect.right - margin;
  const spaceLeft = anchorRect.left - margin;
  const isRight = spaceRight >= tooltipRect.width || spaceRight >= spaceLeft;
  const wantedLeft = isRight ? anchorRect.right + gap : anchorRect.left - gap - tooltipRect.width;
  const wantedTop = anchorRect.top + anchorRect.height / 2 - tooltipRect.height / 2;
  const lowest = viewportHeight - tooltipRect.height - margin;
  const left = Math.min(Math.max(wantedLeft, margin), viewportWidth - tooltipRect.width - margin);
  const top = Math.min(Math.max(wantedTop, margin), lowest);
  const horizontal = isRight ? 'right' : 'left';
  const vertical = top === margin ? 'top' : top === lowest ? 'bottom' : 'center';
  return { left, top, horizontal, vertical, transformOrigin: `${isRight ? 'left' : 'right'} ${vertical}` };
}
