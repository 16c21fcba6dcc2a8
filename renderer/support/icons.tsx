import type { SupportReportCategory, SupportReportKind } from '#shared';
import { Icon } from '../theme/Icon';

/** Drawings on the 24-unit grid, as paths. */
const DRAWINGS: Readonly<Record<SupportReportCategory | SupportReportKind, string>> = {
  startup: 'M12 3v8M7 6.5a7.5 7.5 0 1 0 10 0',
  rendering:
    'M2.5 12S6 5.5 12 5.5 21.5 12 21.5 12 18 18.5 12 18.5 2.5 12 2.5 12ZM12 9a3 3 0 1 0 0 6 3 3 0 0 0 0-6Z',
  output: 'M13 5H5v14h14v-8M12 12l8-8M15 4h5v5',
  update: 'M20 11a8 8 0 0 0-14-4.5L4 9M4 4v5h5M4 13a8 8 0 0 0 14 4.5l2-2.5M20 20v-5h-5',
  'audio-input': 'M12 3a3 3 0 0 0-3 3v5a3 3 0 0 0 6 0V6a3 3 0 0 0-3-3ZM5.5 11a6.5 6.5 0 0 0 13 0M12 17.5V21',
  performance: 'M3 12h4l3-8 4 16 3-8h4',
  other: 'M5 12h.01M12 12h.01M19 12h.01',
  bug: 'M8 9a4 4 0 0 1 8 0v5a4 4 0 0 1-8 0ZM8 9h8M4 12h4M16 12h4M5 6l3 2.5M19 6l-3 2.5M5 19l3.2-2.8M19 19l-3.2-2.8M12 9v9',
  feedback: 'M4 5h16v11H10l-4 4v-4H4ZM8 9h8M8 12h5',
};

export function SupportIcon({ name }: { readonly name: keyof typeof DRAWINGS }) {
  return (
    <Icon>
      <path d={DRAWINGS[name]} />
    </Icon>
  );
}

/** Rings on water, as somebody's word makes them. */
export function SupportEmblem() {
  return (
    <svg aria-hidden="true" className="support-emblem" height={30} viewBox="0 0 30 30" width={30}>
      <circle cx={15} cy={15} r={2} />
      <circle cx={15} cy={15} r={7} />
      <circle cx={15} cy={15} r={12} />
    </svg>
  );
}

export function SentMark() {
  return (
    <svg aria-hidden="true" className="support-sent-mark" height={72} viewBox="0 0 72 72" width={72}>
      <circle cx={36} cy={36} r={24} />
      <circle cx={36} cy={36} r={33} />
      <path d="m25 37 8 8 15-17" pathLength={1} />
    </svg>
  );
}
