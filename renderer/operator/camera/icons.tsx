/*
 * Line drawings for the camera controls, each built from plain shapes inside the shared Icon. The
 * caller's props are spread last, so a size or stroke width passed in replaces the one set here.
 */
import { Icon, type IconProps } from '../../theme/Icon';

export const CameraIcon = (props: IconProps) => (
  <Icon size={15} {...props}>
    <rect height={11} rx={2.5} width={12} x={3} y={6.5} />
    <path d="m15 11 6-3.5v9L15 13" />
  </Icon>
);

export const TopViewIcon = (props: IconProps) => (
  <Icon {...props}>
    <path d="M12 4.5v15M6 13.5l6 6 6-6" />
  </Icon>
);

export const SideViewIcon = (props: IconProps) => (
  <Icon {...props}>
    <path d="M19.5 12h-15M10.5 6l-6 6 6 6" />
  </Icon>
);

export const ResetIcon = (props: IconProps) => (
  <Icon {...props}>
    <path d="M19.5 5v5h-5" />
    <path d="M19 10a7.5 7.5 0 1 0 .6 4.5" />
  </Icon>
);

/**
 * isLocked is taken out first, so that only the remaining props go to Icon. The body is the same
 * in both states: a locked shackle comes down to y 11 on both sides, an open one ends at y 6.3 on
 * the right.
 */
export const LockIcon = ({ isLocked, ...props }: IconProps & { isLocked: boolean }) => (
  <Icon {...props}>
    <rect height={9} rx={2} width={13} x={5.5} y={11} />
    <path d={isLocked ? 'M8.5 11V8a3.5 3.5 0 0 1 7 0v3' : 'M8.5 11V7.5a3.5 3.5 0 0 1 6.8-1.2'} />
  </Icon>
);

export const PositionIcon = (props: IconProps) => (
  <Icon {...props}>
    <circle cx={12} cy={12} r={5} />
    <path d="M12 3v4M12 17v4M3 12h4M17 12h4" />
  </Icon>
);

export const ViewsIcon = (props: IconProps) => (
  <Icon {...props}>
    <path d="M7 4.5h10v15l-5-3.8-5 3.8z" />
  </Icon>
);

export const GoIcon = (props: IconProps) => (
  <Icon size={13} strokeWidth={2.2} {...props}>
    <path d="M5 12h14M13 6l6 6-6 6" />
  </Icon>
);
