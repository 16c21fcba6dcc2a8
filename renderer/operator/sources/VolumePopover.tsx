import { type CSSProperties, useEffect, useRef } from 'react';
import { useDismiss } from '../../page/useDismiss';
import { SOURCE_PICKER_ICONS, type VolumeLevel } from './icons';
import type { AppPlaybackVolume } from './useAppPlaybackVolume';

const { VolumeIcon } = SOURCE_PICKER_ICONS;

const VOLUME_PER_WHEEL_PIXEL = 0.0005;
const PIXELS_PER_WHEEL_LINE = 33;
const CLOSE_DELAY_MS = 220;

interface VolumePopoverProps {
  readonly playbackVolume: AppPlaybackVolume;
  readonly open: boolean;
  readonly onOpenChange: (isOpen: boolean) => void;
}

function resolveVolumeLevel({ volume, muted }: AppPlaybackVolume): VolumeLevel {
  if (muted || volume <= 0.001) return 'muted';
  return volume < 0.5 ? 'low' : 'high';
}

/** The speaker: a click mutes, the wheel turns, and a slider stands above it while somebody is there. */
export function VolumePopover({ playbackVolume, open, onOpenChange }: VolumePopoverProps) {
  const { volume, muted, setVolume, toggleMuted } = playbackVolume;
  const rootRef = useRef<HTMLDivElement>(null);
  const closeTimerRef = useRef<ReturnType<typeof setTimeout>>(undefined);
  const latestRef = useRef({ playbackVolume, onOpenChange });
  latestRef.current = { playbackVolume, onOpenChange };

  const show = () => {
    clearTimeout(closeTimerRef.current);
    if (!open) onOpenChange(true);
  };
  const closeSoon = () => {
    clearTimeout(closeTimerRef.current);
    closeTimerRef.current = setTimeout(() => {
      if (!rootRef.current?.querySelector(':focus-visible')) latestRef.current.onOpenChange(false);
    }, CLOSE_DELAY_MS);
  };
  useEffect(
    () => () => {
      clearTimeout(closeTimerRef.current);
      // An open slider that has gone would hold the controls on the picture for ever.
      latestRef.current.onOpenChange(false);
    },
    [],
  );

  useEffect(() => {
    const turn = (event: WheelEvent) => {
      event.preventDefault();
      const pixels =
        event.deltaY * (event.deltaMode === WheelEvent.DOM_DELTA_LINE ? PIXELS_PER_WHEEL_LINE : 1);
      latestRef.current.playbackVolume.nudgeVolume(-pixels * VOLUME_PER_WHEEL_PIXEL);
      latestRef.current.onOpenChange(true);
    };
    const root = rootRef.current!;
    // React listens passively, and the page would scroll.
    root.addEventListener('wheel', turn, { passive: false });
    return () => root.removeEventListener('wheel', turn);
  }, []);

  useDismiss(rootRef, { isOpen: open, onDismiss: () => onOpenChange(false) });

  const label = muted ? 'Unmute app playback' : 'Mute app playback';
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only notices that somebody is here
    <div
      className="volume-control"
      onBlur={({ relatedTarget }) => {
        if (!rootRef.current?.contains(relatedTarget)) onOpenChange(false);
      }}
      onFocus={({ target, relatedTarget }) => {
        // What has just been closed gives the focus back from nowhere, and stays closed.
        if (relatedTarget && target.matches(':focus-visible')) show();
      }}
      onPointerEnter={({ pointerType }) => {
        if (pointerType === 'mouse') show();
      }}
      onPointerLeave={({ pointerType }) => {
        if (pointerType === 'mouse') closeSoon();
      }}
      ref={rootRef}
    >
      <button
        aria-label={label}
        className="icon-button"
        onClick={({ nativeEvent }) => {
          // A finger can't hover: its first tap opens what a mouse sees already.
          const isTap = ['touch', 'pen'].includes((nativeEvent as PointerEvent).pointerType);
          if (isTap && !open) onOpenChange(true);
          else toggleMuted();
        }}
        title={`${label} (M)`}
        type="button"
      >
        <VolumeIcon level={resolveVolumeLevel(playbackVolume)} />
      </button>
      {open && (
        <div aria-label="Volume controls" className="volume-popover panel" role="group">
          <input
            aria-label="App playback volume"
            aria-valuetext={muted ? 'Muted' : `${Math.round(volume * 100)}%`}
            className="source-slider"
            data-muted={muted || undefined}
            max={1}
            min={0}
            onChange={({ currentTarget }) => setVolume(currentTarget.valueAsNumber)}
            step={0.01}
            style={{ '--fill': `${volume * 100}%` } as CSSProperties}
            type="range"
            value={volume}
          />
        </div>
      )}
    </div>
  );
}
