/*
 * Draws the icons for picking a source and controlling playback, each as SVG content inside the
 * shared Icon. A small factory makes those that need a single path; those that mix filled and
 * stroked parts, or need other shapes, are written out in full. Where an icon has defaults of its
 * own, they come before the caller's props, so the caller's size, stroke or fill wins.
 */
import { Icon, type IconProps } from '../../theme/Icon';

/**
 * The later spread wins: PlayIcon is 14 wide by default, but a size given by the caller replaces
 * that.
 */
const drawn =
  (path: string, defaults: IconProps = {}) =>
  (props: IconProps) => (
    <Icon {...defaults} {...props}>
      <path d={path} />
    </Icon>
  );

const CHEVRON: IconProps = { strokeWidth: 2 };
const FILLED: IconProps = { size: 14, fill: 'currentColor' };

const SPEAKER = 'M4 9.5v5h3.5L12 18.5v-13L7.5 9.5z';
/**
 * The low drawing is the first arc of the high one, so lowering the level removes the outer arc
 * and moves nothing.
 */
const SPEAKER_WAVES = {
  high: 'M15.5 9a4.2 4.2 0 0 1 0 6M18 6.3a8 8 0 0 1 0 11.4',
  low: 'M15.5 9a4.2 4.2 0 0 1 0 6',
  muted: 'm16 9.5 5 5M21 9.5l-5 5',
};
export type VolumeLevel = keyof typeof SPEAKER_WAVES;

/** The drawings of everything that has to do with choosing and playing a source. */
export const SOURCE_PICKER_ICONS = {
  ChevronUpIcon: drawn('m6 15 6-6 6 6', CHEVRON),
  ChevronDownIcon: drawn('m6 9 6 6 6-6', CHEVRON),
  ChevronLeftIcon: drawn('m15 6-6 6 6 6', CHEVRON),
  ChevronRightIcon: drawn('m9 6 6 6-6 6', { ...CHEVRON, size: 14 }),
  PlayIcon: drawn('M7 4.5v15l12-7.5z', FILLED),
  PauseIcon: drawn('M7 5h3v14H7zM14 5h3v14h-3z', FILLED),
  // The fill sits on the triangle alone; the bar is a bare line, visible only through its stroke.
  PreviousIcon: (props: IconProps) => (
    <Icon size={15} {...props}>
      <path d="M18.5 6v12L9 12z" fill="currentColor" />
      <path d="M5.5 6v12" strokeWidth={2.2} />
    </Icon>
  ),
  NextIcon: (props: IconProps) => (
    <Icon size={15} {...props}>
      <path d="M5.5 6v12l9.5-6z" fill="currentColor" />
      <path d="M18.5 6v12" strokeWidth={2.2} />
    </Icon>
  ),
  // The level is taken out of the props because it picks a path here and isn't meant for Icon.
  VolumeIcon: ({ level = 'high', ...props }: IconProps & { level?: VolumeLevel }) => (
    <Icon {...props}>
      <path d={SPEAKER} fill="currentColor" />
      <path d={SPEAKER_WAVES[level]} />
    </Icon>
  ),
  WaveformIcon: drawn('M3.5 10.5v3M7.75 7v10M12 3.5v17M16.25 8v8M20.5 10.5v3', { size: 18 }),
  SystemAudioIcon: (props: IconProps) => (
    <Icon size={18} {...props}>
      <rect height={12.5} rx={2} width={18} x={3} y={4} />
      <path d="M8.5 20.5h7M12 16.5v4M8 9.5v1.5M10.7 8v4.5M13.3 7v6.5M16 9v2.5" />
    </Icon>
  ),
  MicrophoneIcon: (props: IconProps) => (
    <Icon size={18} {...props}>
      <rect height={11} rx={3} width={6} x={9} y={3} />
      <path d="M5.5 11.5a6.5 6.5 0 0 0 13 0M12 18v3M9 21h6" />
    </Icon>
  ),
  FolderIcon: drawn('M3.5 18.5v-12h5.5l2 2.5h7.5v2.5M3.5 18.5 6 11.5h15.5L19 18.5z', { size: 18 }),
  SlidersIcon: (props: IconProps) => (
    <Icon {...props}>
      <path d="M3.5 8h9M17.5 8h3M3.5 16h3M11.5 16h9" />
      <circle cx={15} cy={8} r={2.5} />
      <circle cx={9} cy={16} r={2.5} />
    </Icon>
  ),
  WarningIcon: drawn('M12 4.5 3 19.5h18zM12 10.5v4M12 17v.1', { size: 17 }),
  DropIcon: drawn('M12 4v11M7.5 11l4.5 4.5 4.5-4.5M5 20h14', { size: 22 }),
} as const;
