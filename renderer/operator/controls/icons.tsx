import { Icon, type IconProps } from '../../theme/Icon';

export const SettingsIcon = (props: IconProps) => (
  <Icon size={15} {...props}>
    <path d="M3 6h10M19 6h2M3 12h2M11 12h10M3 18h8M17 18h4" />
    <circle cx={16} cy={6} r={2.6} />
    <circle cx={8} cy={12} r={2.6} />
    <circle cx={14} cy={18} r={2.6} />
  </Icon>
);

export const CloseIcon = (props: IconProps) => (
  <Icon size={14} {...props}>
    <path d="m6 6 12 12M18 6 6 18" />
  </Icon>
);

export const FilterIcon = (props: IconProps) => (
  <Icon size={14} {...props}>
    <circle cx={10.5} cy={10.5} r={6.5} />
    <path d="m15.5 15.5 5 5" />
  </Icon>
);

export const FeedbackIcon = (props: IconProps) => (
  <Icon size={14} {...props}>
    <path d="M4 5h16v11h-8l-5 4v-4H4z" />
  </Icon>
);

export const ChevronIcon = (props: IconProps) => (
  <Icon size={14} strokeWidth={2} {...props}>
    <path d="m9 6 6 6-6 6" />
  </Icon>
);

export const HelpIcon = (props: IconProps) => (
  <Icon size={12} strokeWidth={2.2} {...props}>
    <path d="M8.5 8.5a3.6 3.6 0 1 1 5.2 3.2c-1.2.6-1.7 1.2-1.7 2.5" />
    <path d="M12 18.2v.1" />
  </Icon>
);

export const RestoreIcon = (props: IconProps) => (
  <Icon size={13} {...props}>
    <path d="M4.5 5v5h5" />
    <path d="M5 10a7.5 7.5 0 1 1-.6 4.5" />
  </Icon>
);

export const DeleteIcon = (props: IconProps) => (
  <Icon size={14} {...props}>
    <path d="M4.5 7h15M9.5 7V4.5h5V7M6.5 7l1 12.5h9l1-12.5M10.3 11v5M13.7 11v5" />
  </Icon>
);

export const ConfirmIcon = (props: IconProps) => (
  <Icon size={14} strokeWidth={2.2} {...props}>
    <path d="m5 12.5 4.5 4.5L19 7.5" />
  </Icon>
);

export const RenameIcon = (props: IconProps) => (
  <Icon size={13} {...props}>
    <path d="M4.5 19.5 5.5 15 16 4.5l3.5 3.5L9 18.5z" />
  </Icon>
);

export const PresetsEmptyIcon = (props: IconProps) => (
  <Icon size={20} strokeWidth={1.5} {...props}>
    <path d="M6 4.5h12v15l-6-4-6 4z" />
  </Icon>
);

export const SocialIcon = ({ service, ...props }: IconProps & { service: 'x' | 'instagram' }) => (
  <Icon size={14} {...props}>
    {service === 'x' ? (
      <path d="m5 4.5 14 15M19 4.5 5 19.5" />
    ) : (
      <>
        <rect height={16} rx={4.5} width={16} x={4} y={4} />
        <circle cx={12} cy={12} r={3.6} />
        <path d="M16.6 7.4v.1" />
      </>
    )}
  </Icon>
);
