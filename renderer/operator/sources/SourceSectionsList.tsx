import type { ReactNode } from 'react';
import { SOURCE_PICKER_ICONS } from './icons';
import { SheetHeader } from './SheetHeader';
import type { SourceOption, SourceOptionState, SourceSections } from './sourceSections';

const { ChevronRightIcon, MicrophoneIcon, SystemAudioIcon } = SOURCE_PICKER_ICONS;

type DescribeOption = (option: SourceOption) => SourceOptionState;
type PickOption = (option: SourceOption) => void;

function SourceOptionRow({
  option,
  icon,
  subtitle,
  compact = false,
  state: { active, meta, disabled, locked, testId },
  onPick,
  defaultTestId,
}: {
  option: SourceOption;
  icon: ReactNode;
  subtitle: string | null;
  compact?: boolean;
  state: SourceOptionState;
  onPick: PickOption;
  defaultTestId?: string;
}) {
  const shownMeta = option.needsSetup ? 'Set up' : meta;
  return (
    <button
      aria-disabled={disabled || locked}
      aria-pressed={active}
      className="source-row"
      data-compact={compact || undefined}
      data-locked={locked || undefined}
      data-needs-setup={option.needsSetup || undefined}
      data-testid={testId ?? defaultTestId}
      onClick={() => onPick(option)}
      type="button"
    >
      <span className="source-row-icon">{icon}</span>
      <span className="source-row-text">
        {option.title}
        {subtitle && <small>{subtitle}</small>}
      </span>
      {shownMeta && <span className="source-row-meta">{shownMeta}</span>}
    </button>
  );
}

function ApplicationSourceRow({
  option,
  state,
  onPick,
}: {
  option: SourceOption;
  state: SourceOptionState;
  onPick: PickOption;
}) {
  return (
    <SourceOptionRow
      compact
      icon={<span className="source-dot" data-playing={option.playing || undefined} />}
      onPick={onPick}
      option={option}
      state={{ ...state, meta: state.meta ?? (option.playing ? 'Playing' : null) }}
      subtitle={null}
    />
  );
}

interface SourceSectionsListProps {
  readonly sections: SourceSections;
  readonly describe: DescribeOption;
  readonly onPick: PickOption;
  readonly onShowProcesses: () => void;
}

/** Everything that can be listened to live. */
export function SourceSectionsList({ sections, describe, onPick, onShowProcesses }: SourceSectionsListProps) {
  const { system, apps, processes, devices } = sections;
  const deviceRow = (option: SourceOption) => (
    <SourceOptionRow
      icon={option.isSystemAudio ? <SystemAudioIcon /> : <MicrophoneIcon />}
      key={option.key}
      onPick={onPick}
      option={option}
      state={describe(option)}
      subtitle={option.needsSetup ? 'Needs a one-time setup' : option.subtitle}
      defaultTestId={option.isSystemAudio ? 'source-option-system' : 'source-option-device'}
    />
  );
  if (!system) return devices.map(deviceRow);
  return (
    <>
      <div className="source-heading">
        <h2>Apps</h2>
        <span>Full mix of one app, including cue outputs</span>
      </div>
      {apps.map((option) => (
        <ApplicationSourceRow key={option.key} onPick={onPick} option={option} state={describe(option)} />
      ))}
      {apps.length === 0 && <p className="source-hint">Play something in an app and it appears here.</p>}
      {processes.length > 0 && (
        <button className="source-row" data-compact="" onClick={onShowProcesses} type="button">
          <span className="source-row-icon" />
          <span className="source-row-text">Background processes</span>
          <span className="source-row-meta">{processes.length}</span>
          <ChevronRightIcon />
        </button>
      )}
      <div className="source-heading">
        <h2>Inputs</h2>
      </div>
      {[system, ...devices].map(deviceRow)}
    </>
  );
}

/** The services and helpers that could be heard as well, kept apart from what people look for. */
export function BackgroundProcessesSheet({
  processes,
  describe,
  onPick,
  onBack,
  backLabel,
}: {
  processes: readonly SourceOption[];
  describe: DescribeOption;
  onPick: PickOption;
  onBack: () => void;
  backLabel?: string;
}) {
  return (
    <>
      <SheetHeader backLabel={backLabel} onBack={onBack} title="Background processes" />
      <p className="source-hint">
        System services and helpers that can play sound. Most people want an app or System audio instead.
      </p>
      {processes.map((option) => (
        <ApplicationSourceRow key={option.key} onPick={onPick} option={option} state={describe(option)} />
      ))}
    </>
  );
}
