import { useCallback, useLayoutEffect, useRef, useState } from 'react';
import { SUPPORT_REPORT_CATEGORIES, type SupportReportCategory } from '#shared';
import { Icon } from '../theme/Icon';
import { SupportIcon } from './icons';
import { SUPPORT_CATEGORY_LABELS } from './supportTexts';

/** Less than this from an end counts as being there. */
const EDGE_PX = 4;

/** The categories side by side, more of them than fit. */
export function CategoryStrip({
  selected,
  onChange,
}: {
  readonly selected: SupportReportCategory;
  readonly onChange: (category: SupportReportCategory) => void;
}) {
  const stripRef = useRef<HTMLFieldSetElement>(null);
  const [canScroll, setCanScroll] = useState({ left: false, right: false });
  const followScroll = useCallback(() => {
    const { scrollLeft, scrollWidth, clientWidth } = stripRef.current!;
    const left = scrollLeft > EDGE_PX;
    const right = scrollWidth - clientWidth - scrollLeft > EDGE_PX;
    setCanScroll((last) => (last.left === left && last.right === right ? last : { left, right }));
  }, []);
  // Ends together with the strip: an effect would end a frame later, which still tells of its last size.
  useLayoutEffect(() => {
    const observer = new ResizeObserver(followScroll);
    observer.observe(stripRef.current!);
    return () => observer.disconnect();
  }, [followScroll]);

  const scroll = (direction: number) => () => {
    const strip = stripRef.current!;
    strip.scrollBy({ left: direction * Math.round(strip.clientWidth * 0.7), behavior: 'smooth' });
  };
  return (
    <>
      <div className="support-row">
        <span>Category</span>
        <span>
          <button
            aria-disabled={!canScroll.left}
            aria-label="Scroll categories left"
            className="icon-button"
            onClick={scroll(-1)}
            type="button"
          >
            <Icon>
              <path d="m14 6-6 6 6 6" />
            </Icon>
          </button>
          <button
            aria-disabled={!canScroll.right}
            aria-label="Scroll categories right"
            className="icon-button"
            onClick={scroll(1)}
            type="button"
          >
            <Icon>
              <path d="m10 6 6 6-6 6" />
            </Icon>
          </button>
        </span>
      </div>
      <fieldset aria-label="Category" className="support-categories" onScroll={followScroll} ref={stripRef}>
        {SUPPORT_REPORT_CATEGORIES.map((category) => (
          <label className="support-category" key={category}>
            <input
              checked={category === selected}
              className="visually-hidden"
              name="support-category"
              onChange={() => onChange(category)}
              type="radio"
            />
            <SupportIcon name={category} />
            {SUPPORT_CATEGORY_LABELS[category]}
          </label>
        ))}
      </fieldset>
    </>
  );
}
