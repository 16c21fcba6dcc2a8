import type { ReactNode } from 'react';
import { SOURCE_PICKER_ICONS } from '../../operator/sources/icons';
import { MarqueeLabel } from '../../operator/sources/MarqueeLabel';

const { ChevronUpIcon } = SOURCE_PICKER_ICONS;

/** One end of the show: what is there, how it fares, and the way to its sheet. */
export function ShowBarSlot({
  label,
  expanded,
  onClick,
  testId,
  lead,
  title,
  subtitle,
  mono = false,
}: {
  readonly label: string;
  readonly expanded: boolean;
  readonly onClick: () => void;
  readonly testId: string;
  readonly lead: ReactNode;
  readonly title: string;
  readonly subtitle: string;
  /** For a subtitle with figures that change. */
  readonly mono?: boolean;
}) {
  return (
    <button
      aria-expanded={expanded}
      aria-haspopup="dialog"
      aria-label={label}
      className="show-slot"
      data-testid={testId}
      onClick={onClick}
      type="button"
    >
      {lead}
      <span className="show-slot-text">
        <MarqueeLabel text={title} />
        {subtitle && <small data-mono={mono || undefined}>{subtitle}</small>}
      </span>
      <ChevronUpIcon className="show-slot-chevron" />
    </button>
  );
}
