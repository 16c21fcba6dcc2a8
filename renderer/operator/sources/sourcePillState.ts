import type { AudioSourceKind, LiveInputDeviceKind, LiveInputSelection, LiveInputUiState } from '#engine';
import { resolveLiveSourceLabel } from './liveSource';
import type { SourceNoticeRecord } from './sourceNoticeRecord';

const SOURCE_PILL_VARIANTS = Object.freeze({ choose: 'choose', file: 'file', live: 'live' } as const);
type SourcePillVariant = keyof typeof SOURCE_PILL_VARIANTS;

const SOURCE_PILL_GLYPHS = Object.freeze({
  none: 'none',
  running: 'running',
  stopped: 'stopped',
  starting: 'starting',
  attention: 'attention',
  error: 'error',
} as const);
export type SourcePillGlyphName = keyof typeof SOURCE_PILL_GLYPHS;

const SOURCE_PILL_ACTIONS = Object.freeze({ start: 'start', stop: 'stop' } as const);
type SourcePillAction = keyof typeof SOURCE_PILL_ACTIONS;

/** What the pill at the window's foot says about the source, in one glance. */
export interface SourcePillState {
  readonly variant: SourcePillVariant;
  readonly glyph: SourcePillGlyphName;
  readonly label: string;
  readonly action: SourcePillAction | null;
  /** Asks a newcomer to open the sources. */
  readonly beckon: boolean;
}

export interface SourcePillRequest {
  readonly sourceKind: AudioSourceKind;
  readonly isAudioLoaded: boolean;
  readonly displayName: string;
  readonly liveUiState: LiveInputUiState;
  readonly liveDeviceId: string | null;
  readonly liveInputSelection: LiveInputSelection | null;
  readonly liveDeviceKind: LiveInputDeviceKind | null;
  readonly liveDeviceLabel: string;
  readonly firstLaunch: boolean;
  readonly lastSourceKind: AudioSourceKind | null;
  readonly silent: boolean;
}

export function resolveSourcePill({
  sourceKind,
  isAudioLoaded,
  displayName,
  liveUiState,
  liveDeviceId,
  liveInputSelection,
  liveDeviceKind,
  liveDeviceLabel,
  firstLaunch,
  lastSourceKind,
  silent,
}: SourcePillRequest): SourcePillState {
  const live = (glyph: SourcePillGlyphName, action: SourcePillAction | null): SourcePillState => ({
    variant: 'live',
    glyph,
    label: resolveLiveSourceLabel(liveDeviceKind, liveDeviceLabel, liveInputSelection),
    action,
    beckon: false,
  });
  const choose: SourcePillState = {
    variant: 'choose',
    glyph: 'none',
    label: 'Choose a source',
    action: null,
    beckon: firstLaunch,
  };
  if (sourceKind === 'file') {
    if (isAudioLoaded)
      return { variant: 'file', glyph: 'none', label: displayName, action: null, beckon: false };
    return !firstLaunch && lastSourceKind === 'live' && liveDeviceId ? live('stopped', 'start') : choose;
  }
  switch (liveUiState) {
    case 'starting':
    case 'stopping':
      return live('starting', null);
    case 'active':
      return live(silent ? 'attention' : 'running', 'stop');
    case 'error':
      return live('error', null);
    case 'idle':
      return liveDeviceId ? live('stopped', 'start') : choose;
  }
}

/** Such as "2 of 5", for the song that is named; another one may be on its way already. Null for a file alone. */
export function resolveQueuePosition(
  queue: readonly { readonly name: string }[],
  activeIndex: number,
  displayName: string,
): string | null {
  if (queue.length < 2 || activeIndex < 0) return null;
  const isNamed = ({ name }: { readonly name: string }) => name === displayName;
  const index = isNamed(queue[activeIndex]!) ? activeIndex : queue.findLastIndex(isNamed);
  return index < 0 ? null : `${index + 1} of ${queue.length}`;
}

/** The pill may shrink only while sound runs and nobody needs it. */
export function isSourcePillCollapsible({
  pill,
  isPlaying,
  notice,
  sheetOpen,
  holding,
}: {
  readonly pill: SourcePillState;
  readonly isPlaying: boolean;
  readonly notice: SourceNoticeRecord | null;
  readonly sheetOpen: boolean;
  /** The pointer or the keyboard is in the dock, or the volume is open. */
  readonly holding: boolean;
}): boolean {
  if (sheetOpen || holding || notice) return false;
  return pill.variant === 'file' ? isPlaying : pill.glyph === 'running';
}

/** Which of the less needed playback controls fit into a window of this width. */
export function resolveTransportSlots(width: number): {
  readonly volume: boolean;
  readonly previous: boolean;
} {
  return { volume: width >= 360, previous: width > 420 };
}
