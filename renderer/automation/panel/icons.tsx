/*
 * Draws the panel's glyphs on the shared `Icon`, which receives the caller's props.
 */
import { Icon, type IconProps } from '../../theme/Icon';

/**
 * The gaps in the lines fit the knobs: the top line stops at 14 and resumes at 18, around a circle
 * at 16 with radius 2.
 */
export const ControlIoIcon = (props: IconProps) => (
  <Icon {...props}>
    <path d="M3 6h11M18 6h3M3 12h3M10 12h11M3 18h8M15 18h6" />
    <circle cx={16} cy={6} r={2} />
    <circle cx={8} cy={12} r={2} />
    <circle cx={13} cy={18} r={2} />
  </Icon>
);

/**
 * Props come after the default size, so a caller can override it.
 */
export const CopyIcon = (props: IconProps) => (
  <Icon size={14} {...props}>
    <rect height={12} rx={2} width={12} x={8} y={8} />
    <path d="M16 8V5a1.5 1.5 0 0 0-1.5-1.5h-9A1.5 1.5 0 0 0 4 5v9a1.5 1.5 0 0 0 1.5 1.5H8" />
  </Icon>
);

export const FailedIcon = (props: IconProps) => (
  <Icon size={14} strokeWidth={2.2} {...props}>
    <path d="M12 5v9M12 18.5v.1" />
  </Icon>
);
