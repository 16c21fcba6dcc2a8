/*
 * Draws one button for each mode and works out which of them is barred at the moment. The facts
 * come from the mode context, the audio runtime and the controller's snapshot, and are gathered in
 * one `AppModeSituation`. Both the disabled mark and the tooltip are derived from that object by
 * the same test, so they cannot disagree.
 */
import { useAudioRuntime } from '../../audio/runtime/audioRuntimeContexts';
import { useExternalStoreSnapshot } from '../../page/externalStoreSnapshot';
import type { DesktopOutputController } from '../../performer/controller/desktopOutputController';
import { useLasting } from '../../performer/showBar/useLasting';
import type { AppMode } from '../../performer/status/performSupport';
import { Icon, type IconProps } from '../../theme/Icon';
import { useAppMode } from './appModeContext';
import './appModeToggle.css';

const ListenModeIcon = (props: IconProps) => (
  <Icon {...props}>
    <circle cx={12} cy={12} fill="currentColor" r={1.6} />
    <path d="M8.5 8.5a5 5 0 0 0 0 7M15.5 8.5a5 5 0 0 1 0 7M5.7 5.7a9 9 0 0 0 0 12.6M18.3 5.7a9 9 0 0 1 0 12.6" />
  </Icon>
);

const PerformModeIcon = (props: IconProps) => (
  <Icon {...props}>
    <path d="M4 5h16M8 5 5.5 14M12 5v9M16 5l2.5 9M4 19h16" />
  </Icon>
);

/**
 * The order here is the order of the buttons.
 */
const APP_MODE_OPTIONS = [
  { value: 'listener', label: 'Listen', title: 'Listener mode', icon: ListenModeIcon },
  { value: 'performer', label: 'Perform', title: 'Performer / VJ mode', icon: PerformModeIcon },
] as const;

interface AppModeSituation {
  readonly appMode: AppMode;
  /**
   * A text bars Perform and becomes its tooltip; null lets it through.
   */
  readonly performUnavailableReason: string | null;
  /** The output is on its way somewhere. */
  readonly disabled: boolean;
  readonly showOnAir: boolean;
}

/**
 * The current mode never counts as disabled, not even while the output is busy. Listen is barred
 * only by a show on air; Perform by a platform reason or a running transition. In Performer mode
 * with `disabled` true and `showOnAir` false, Listen therefore stays open.
 */
function isAppModeOptionDisabled(
  nextMode: AppMode,
  { appMode, performUnavailableReason, disabled, showOnAir }: AppModeSituation,
): boolean {
  if (nextMode === appMode) return false;
  if (nextMode === 'listener') return showOnAir;
  return Boolean(performUnavailableReason) || disabled;
}

/**
 * Gives the plain title unless the option is barred. Perform that is held up only by a transition
 * has no reason to name, so it falls back to its title too.
 */
function describeOption(option: (typeof APP_MODE_OPTIONS)[number], situation: AppModeSituation): string {
  if (!isAppModeOptionDisabled(option.value, situation)) return option.title;
  if (option.value === 'listener') return 'End the show to switch to Listen';
  return situation.performUnavailableReason || option.title;
}

/** Switches between listening and performing. A show on air is ended first, never by a switch. */
export function AppModeToggle({
  controller,
  onSelect,
}: {
  readonly controller: DesktopOutputController;
  readonly onSelect: (mode: AppMode) => void;
}) {
  const { appMode } = useAppMode();
  // A missing runtime and a missing start time both mean off air. The comparison with null
  // matters: a start time of 0 would still count as on air.
  const isOnAir = (useAudioRuntime()?.liveInputOnAirSince ?? null) !== null;
  const outputPhase = useExternalStoreSnapshot(
    controller,
    (output) => output!.authoritativePerformerAudio.outputPhase,
  );
  // A show that can't go on keeps nobody here.
  const hasFailed = useLasting(outputPhase === 'failed' ? outputPhase : null);
  // The hooks inside this literal run on every render in the same order, as React demands, so they
  // must not move behind a condition. `showOnAir` needs Performer mode, a live input on air and no
  // lasting failure.
  const situation: AppModeSituation = {
    appMode,
    performUnavailableReason: useExternalStoreSnapshot(
      controller,
      (output) => output!.performUnavailableReason,
    ),
    disabled: useExternalStoreSnapshot(controller, (output) => output!.modeTransitionBusy),
    showOnAir: appMode === 'performer' && isOnAir && !hasFailed,
  };
  return (
    <fieldset aria-label="Mode" className="app-mode-toggle">
      {APP_MODE_OPTIONS.map((option) => (
        <button
          aria-disabled={isAppModeOptionDisabled(option.value, situation)}
          aria-label={option.label}
          aria-pressed={option.value === appMode}
          key={option.value}
          onClick={() => onSelect(option.value)}
          title={describeOption(option, situation)}
          type="button"
        >
          <option.icon />
        </button>
      ))}
    </fieldset>
  );
}
