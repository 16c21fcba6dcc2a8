import { type ReactNode, useEffect, useRef } from 'react';
import type { LocalFileEntry } from '../../audio/runtime/localFiles';
import type { ClientPlatform } from '../../page/clientPlatform';
import { InputSettingsPanel } from './InputSettingsPanel';
import { SOURCE_PICKER_ICONS } from './icons';
import { LocalFileQueuePanel } from './LocalFileQueuePanel';
import { SheetHeader } from './SheetHeader';
import { BackgroundProcessesSheet, SourceSectionsList } from './SourceSectionsList';
import { SystemAudioSetupGuide } from './SystemAudioSetupGuide';
import type { SourceHost } from './sourceNoticeRecord';
import { describeDeviceSourceOption, type SourceOption, type SourceSections } from './sourceSections';

const { ChevronRightIcon, FolderIcon, SlidersIcon, SystemAudioIcon, WaveformIcon } = SOURCE_PICKER_ICONS;

const SOURCE_SHEET_VIEWS = Object.freeze({
  sources: 'sources',
  settings: 'settings',
  setup: 'setup',
  processes: 'processes',
} as const);
export type SourceSheetView = keyof typeof SOURCE_SHEET_VIEWS;

const VIEW_NAMES: { readonly [View in SourceSheetView]: string } = {
  sources: 'Sources',
  settings: 'Input settings',
  setup: 'System audio setup',
  processes: 'Background processes',
};

/** Whether a page in a browser may list audio inputs at all. */
interface InputPermission {
  readonly needed: boolean;
  readonly denied: boolean;
  readonly onRequest: () => void;
}

interface SourcesSheetProps {
  readonly view: SourceSheetView;
  readonly onViewChange: (view: SourceSheetView) => void;
  readonly platform: ClientPlatform;
  readonly host: SourceHost;
  readonly shortcutLabel: string;
  readonly liveSections: SourceSections;
  readonly activeDeviceId: string | null;
  readonly permission: InputPermission;
  readonly onPickLive: (option: SourceOption) => void;
  readonly onOpenFile: () => void;
  readonly onTryDemo: () => void;
  readonly isDemoLoading: boolean;
  readonly queue: {
    readonly entries: readonly LocalFileEntry[];
    readonly activeIndex: number;
    readonly autoplay: boolean;
    readonly onToggleAutoplay: () => void;
  };
  readonly recentUploads: readonly LocalFileEntry[];
  readonly onPickQueueIndex: (index: number) => void;
  readonly onPickRecent: (id: string) => void;
}

function SheetRow({
  icon,
  title,
  subtitle,
  meta,
  compact,
  label,
  onClick,
}: {
  icon?: ReactNode;
  title: string;
  subtitle?: string;
  meta?: ReactNode;
  compact?: boolean;
  label?: string;
  onClick: () => void;
}) {
  return (
    <button
      aria-label={label}
      className="source-row"
      data-compact={compact || undefined}
      onClick={onClick}
      type="button"
    >
      <span className="source-row-icon">{icon}</span>
      <span className="source-row-text">
        {title}
        {subtitle && <small>{subtitle}</small>}
      </span>
      {meta && <span className="source-row-meta">{meta}</span>}
    </button>
  );
}

function LiveSourcesSection({
  liveSections,
  activeDeviceId,
  onPickLive,
  onViewChange,
  permission,
}: SourcesSheetProps) {
  if (permission.needed)
    return (
      <SheetRow
        icon={<SystemAudioIcon />}
        onClick={permission.onRequest}
        subtitle={
          permission.denied
            ? "Allow it in your browser's site settings, then try again"
            : 'Allow access to list system audio and microphones'
        }
        title={permission.denied ? 'Audio access is blocked' : 'Show audio inputs'}
      />
    );
  return (
    <SourceSectionsList
      describe={describeDeviceSourceOption(activeDeviceId)}
      onPick={onPickLive}
      onShowProcesses={() => onViewChange('processes')}
      sections={liveSections}
    />
  );
}

function SourcesView(props: SourcesSheetProps) {
  const { queue, recentUploads, permission, onPickRecent } = props;
  const hasQueue = queue.entries.length > 1;
  return (
    <>
      <LiveSourcesSection {...props} />
      <hr />
      {hasQueue && (
        <>
          <LocalFileQueuePanel
            activeIndex={queue.activeIndex}
            autoplay={queue.autoplay}
            onPick={props.onPickQueueIndex}
            onToggleAutoplay={queue.onToggleAutoplay}
            queue={queue.entries}
          />
          <hr />
        </>
      )}
      <SheetRow
        icon={<FolderIcon />}
        meta={props.shortcutLabel}
        onClick={props.onOpenFile}
        title="Open file…"
      />
      <SheetRow
        icon={<WaveformIcon />}
        onClick={props.onTryDemo}
        title={props.isDemoLoading ? 'Starting the demo…' : 'Try the demo'}
      />
      {!hasQueue &&
        recentUploads.map(({ id, name }) => (
          <SheetRow compact key={id} label={`Play ${name}`} onClick={() => onPickRecent(id)} title={name} />
        ))}
      {!permission.needed && (
        <>
          <hr />
          <SheetRow
            compact
            icon={<SlidersIcon />}
            meta={<ChevronRightIcon />}
            onClick={() => props.onViewChange('settings')}
            title="Input settings"
          />
        </>
      )}
    </>
  );
}

/** All sources, and what belongs to choosing one. It draws and reports; the dock decides. */
export function SourcesSheet(props: SourcesSheetProps) {
  const { view, onViewChange, platform, host, liveSections, activeDeviceId, onPickLive } = props;
  const sheetRef = useRef<HTMLElement>(null);
  const back = () => onViewChange('sources');

  // biome-ignore lint/correctness/useExhaustiveDependencies: every view begins at its top
  useEffect(() => {
    // The keyboard goes on from here: the sheet stands before the pill that opened it.
    sheetRef.current?.focus({ preventScroll: true });
    sheetRef.current?.scrollTo(0, 0);
  }, [view]);

  return (
    <section
      aria-label={VIEW_NAMES[view]}
      className="sources-sheet panel"
      data-testid="sources-sheet"
      ref={sheetRef}
      role="dialog"
      tabIndex={-1}
    >
      {view === 'sources' && <SourcesView {...props} />}
      {view === 'setup' && (
        <>
          <SheetHeader onBack={back} title="System audio" />
          <SystemAudioSetupGuide host={host} platform={platform} />
        </>
      )}
      {view === 'processes' && (
        <BackgroundProcessesSheet
          describe={describeDeviceSourceOption(activeDeviceId)}
          onBack={back}
          onPick={onPickLive}
          processes={liveSections.processes}
        />
      )}
      {view === 'settings' && (
        <>
          <SheetHeader onBack={back} title="Input settings" />
          <InputSettingsPanel />
        </>
      )}
    </section>
  );
}
