import { SOURCE_PICKER_ICONS } from './icons';
import { LevelMeter } from './LevelMeter';
import { MarqueeLabel } from './MarqueeLabel';
import { PlaybackTimeline, type PlaybackTimelineProps } from './PlaybackTimeline';
import type { resolveTransportSlots, SourcePillGlyphName, SourcePillState } from './sourcePillState';
import type { AppPlaybackVolume } from './useAppPlaybackVolume';
import type { LevelMeterRegistry } from './useLevelMeters';
import { VolumePopover } from './VolumePopover';

const { ChevronUpIcon, NextIcon, PauseIcon, PlayIcon, PreviousIcon, WarningIcon, WaveformIcon } =
  SOURCE_PICKER_ICONS;

/** How the pill plays the loaded file. */
interface FileTransport {
  readonly isPlaying: boolean;
  /** Such as "2 of 5"; null for a file alone. */
  readonly queuePosition: string | null;
  readonly onPlayPause: () => void;
  readonly onPrevious: () => void;
  readonly onNext: () => void;
  readonly previousDisabled: boolean;
  readonly nextDisabled: boolean;
  readonly timeline: PlaybackTimelineProps;
}

interface SourcePillProps {
  readonly pill: SourcePillState;
  readonly collapsed: boolean;
  readonly sheetOpen: boolean;
  readonly onToggleSheet: () => void;
  readonly onLiveAction: () => void;
  readonly playbackVolume: AppPlaybackVolume;
  readonly volumeOpen: boolean;
  readonly onVolumeOpenChange: (isOpen: boolean) => void;
  readonly transportSlots: ReturnType<typeof resolveTransportSlots>;
  readonly meter: LevelMeterRegistry;
  readonly file: FileTransport;
}

function SourceSheetToggle({
  open,
  beckon = false,
  onToggle,
}: {
  open: boolean;
  beckon?: boolean;
  onToggle: () => void;
}) {
  return (
    <button
      aria-expanded={open}
      aria-label={open ? 'Hide sources' : 'Show sources'}
      className="icon-button source-sheet-toggle"
      data-beckon={beckon || undefined}
      data-testid="source-sheet-toggle"
      onClick={onToggle}
      type="button"
    >
      <ChevronUpIcon />
    </button>
  );
}

function SourcePillGlyph({ glyph }: { glyph: SourcePillGlyphName }) {
  if (glyph === 'none') return null;
  return (
    <span aria-hidden="true" className="source-glyph" data-glyph={glyph}>
      {glyph === 'error' && <WarningIcon />}
    </span>
  );
}

/** What scripts read of a live input's button, also while there is nothing to press. */
const LIVE_BUTTON_STATES: { readonly [Glyph in SourcePillGlyphName]: string } = {
  none: 'idle',
  stopped: 'idle',
  starting: 'disabled',
  running: 'live',
  attention: 'live',
  error: 'error',
};

function LiveContent({ pill, collapsed, onLiveAction, meter }: SourcePillProps) {
  const { glyph, action, label } = pill;
  const state = LIVE_BUTTON_STATES[glyph];
  return (
    <>
      <SourcePillGlyph glyph={glyph} />
      {(collapsed || glyph === 'running' || glyph === 'attention') && <LevelMeter {...meter} />}
      <MarqueeLabel text={label} />
      <button
        aria-disabled={state === 'disabled'}
        className="text-button"
        data-state={state}
        data-testid="source-live-button"
        hidden={!action && state !== 'disabled'}
        onClick={onLiveAction}
        type="button"
      >
        {action === 'stop' ? 'Stop' : 'Start'}
      </button>
    </>
  );
}

function TransportButton({
  label,
  ...rest
}: React.ComponentProps<'button'> & {
  label: string;
}) {
  return <button aria-label={label} className="icon-button" title={label} type="button" {...rest} />;
}

function FileContent(props: SourcePillProps) {
  const { pill, collapsed, meter, file, transportSlots } = props;
  return (
    <>
      {collapsed && <LevelMeter {...meter} file />}
      <div className="source-file">
        <div className="source-file-title">
          <MarqueeLabel text={pill.label} />
          {file.queuePosition && <span className="source-queue-position">{file.queuePosition}</span>}
        </div>
        <PlaybackTimeline {...file.timeline} compact={collapsed} />
      </div>
      <div className="source-transport">
        {transportSlots.previous && (
          <TransportButton
            aria-disabled={file.previousDisabled}
            label="Previous track"
            onClick={file.onPrevious}
          >
            <PreviousIcon />
          </TransportButton>
        )}
        <TransportButton data-play="" label={file.isPlaying ? 'Pause' : 'Play'} onClick={file.onPlayPause}>
          {file.isPlaying ? <PauseIcon /> : <PlayIcon />}
        </TransportButton>
        <TransportButton aria-disabled={file.nextDisabled} label="Next track" onClick={file.onNext}>
          <NextIcon />
        </TransportButton>
        {transportSlots.volume && (
          <VolumePopover
            onOpenChange={props.onVolumeOpenChange}
            open={props.volumeOpen}
            playbackVolume={props.playbackVolume}
          />
        )}
      </div>
      <span aria-hidden="true" className="source-pill-divider" />
    </>
  );
}

/**
 * The current source, its controls, and the way to all other sources. The small pill shows less, but nothing is gone:
 * who listens to the page or tabs through it still finds everything.
 */
export function SourcePill(props: SourcePillProps) {
  const { pill, collapsed, sheetOpen, onToggleSheet } = props;
  if (pill.variant === 'choose')
    return (
      <button
        aria-expanded={sheetOpen}
        className="source-pill panel"
        data-testid="source-pill"
        data-variant="choose"
        onClick={onToggleSheet}
        type="button"
      >
        <WaveformIcon />
        <span className="source-choose-label">{pill.label}</span>
        <span aria-hidden="true" className="source-badge" data-beckon={pill.beckon || undefined}>
          <ChevronUpIcon />
        </span>
      </button>
    );
  return (
    <div
      className="source-pill panel"
      data-mini={collapsed || undefined}
      data-testid="source-pill"
      data-variant={pill.variant}
    >
      {pill.variant === 'live' ? <LiveContent {...props} /> : <FileContent {...props} />}
      <SourceSheetToggle onToggle={onToggleSheet} open={sheetOpen} />
    </div>
  );
}
