/*
 * Draws the dialog for choosing an input, with one state variable switching between the list of
 * inputs, the setup guide for system audio and the list of background processes. Devices,
 * permission and the on-air phase come in through the input model, and a pick goes back through
 * selectSource. Both lists share describe and pick, so a row looks and acts the same in either.
 * Each change of view moves the focus to the sheet and scrolls it to the top.
 */
import { useEffect, useRef, useState } from 'react';
import { InputSettingsPanel } from '../../operator/sources/InputSettingsPanel';
import { SOURCE_PICKER_ICONS } from '../../operator/sources/icons';
import { SheetHeader } from '../../operator/sources/SheetHeader';
import { BackgroundProcessesSheet, SourceSectionsList } from '../../operator/sources/SourceSectionsList';
import { SystemAudioSetupGuide } from '../../operator/sources/SystemAudioSetupGuide';
import { resolveSetupGuidePlatform } from '../../operator/sources/setupGuidePlatform';
import type { SourceOptionState } from '../../operator/sources/sourceSections';
import type { PerformerInputModel, ShowSourceOption } from './inputModel';

const { SystemAudioIcon } = SOURCE_PICKER_ICONS;
const BACK_LABEL = 'Back to inputs';
const NAMES = { inputs: 'Input', setup: 'System audio setup', processes: 'Background processes' } as const;

/** Asks for the inputs, or says why there are none. */
function InputPermissionRow({
  permission: { requesting, denied },
  onRequest,
}: {
  readonly permission: PerformerInputModel['permission'];
  readonly onRequest: () => void;
}) {
  // Checked before denied, and drawn without a button, so no second request can be started from
  // here while one is under way.
  if (requesting) {
    return (
      <p className="source-hint" role="status">
        Requesting audio access…
      </p>
    );
  }
  return (
    <button className="source-row" data-testid="performer-input-allow" onClick={onRequest} type="button">
      <span className="source-row-icon">
        <SystemAudioIcon />
      </span>
      <span className="source-row-text">
        {denied ? 'Audio access is blocked' : 'Show audio inputs'}
        <small>
          {denied
            ? 'Allow audio input in system settings, then try again'
            : 'Allow access to list system audio and microphones'}
        </small>
      </span>
    </button>
  );
}

/**
 * Stands for the chosen input while it is missing: shown as pressed, since it is still the choice,
 * but with no click handler. The || also catches empty strings, so a blank label reads "Selected
 * input".
 */
function MissingRow({ deviceLabel, selectionIssue }: PerformerInputModel) {
  return (
    <button aria-disabled aria-pressed className="source-row" type="button">
      <span className="source-row-icon">
        <SystemAudioIcon />
      </span>
      <span className="source-row-text">
        {deviceLabel || 'Selected input'}
        <small>{selectionIssue || 'Not connected'}</small>
      </span>
    </button>
  );
}

/** What the show may hear, and how it listens. */
export function InputSheet({ input }: { readonly input: PerformerInputModel }) {
  // The show bar mounts this sheet only while it is open, so each opening starts at the inputs
  // again.
  const [view, setView] = useState<keyof typeof NAMES>('inputs');
  const sheetRef = useRef<HTMLElement>(null);
  const { permission, sections, refreshSources, onAirPhase } = input;
  // With a permission issue the ordinary devices are left out, but the list still appears if there
  // is a system section, below the permission row.
  const hasPermissionIssue = permission.needed || permission.denied || permission.requesting;
  // While the show is going on or off air, describe marks every row as disabled, so the input
  // isn't shown as open to change halfway through.
  const isChanging = onAirPhase === 'starting' || onAirPhase === 'stopping';

  // The void makes the effect return undefined; React would take any other result for a cleanup
  // function.
  useEffect(() => void refreshSources(), [refreshSources]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: every view begins at its top
  useEffect(() => {
    // The row that was pressed goes away with its view, and the focus with it. The section can
    // take the focus from code because of its tabIndex of -1.
    sheetRef.current?.focus({ preventScroll: true });
    sheetRef.current?.scrollTo(0, 0);
  }, [view]);

  const describe = (option: ShowSourceOption): SourceOptionState => {
    // Without the Boolean check, an option with an empty id would match an input whose id is empty
    // too, and look selected.
    const active = Boolean(option.deviceId) && option.deviceId === input.deviceId;
    const activeMeta = onAirPhase === 'on-air' ? 'In use' : 'Selected';
    return {
      active,
      meta: active ? activeMeta : null,
      disabled: isChanging,
      locked: option.locked === true,
      testId: option.isSystemAudio ? 'performer-input-system' : 'performer-input-device',
    };
  };
  // An option that needs setup only opens the guide; the current input stays selected.
  const pick = (option: ShowSourceOption) => {
    if (option.needsSetup) setView('setup');
    else input.selectSource(option);
  };
  const back = () => setView('inputs');

  return (
    <section
      aria-label={NAMES[view]}
      className="sources-sheet panel show-sheet"
      data-side="input"
      data-testid={view === 'inputs' ? 'performer-input-sheet' : undefined}
      ref={sheetRef}
      role="dialog"
      tabIndex={-1}
    >
      {view === 'setup' && (
        <>
          <SheetHeader backLabel={BACK_LABEL} onBack={back} title="System audio" />
          <SystemAudioSetupGuide host="desktop" platform={resolveSetupGuidePlatform()} />
        </>
      )}
      {view === 'processes' && (
        <BackgroundProcessesSheet
          backLabel={BACK_LABEL}
          describe={describe}
          onBack={back}
          onPick={pick}
          processes={sections.processes}
        />
      )}
      {view === 'inputs' && (
        <>
          {hasPermissionIssue && (
            <InputPermissionRow onRequest={input.requestPermission} permission={permission} />
          )}
          {(!hasPermissionIssue || sections.system) && (
            <>
              {input.missing && <MissingRow {...input} />}
              {input.nativeSwitchHint && (
                <p className="source-hint" data-testid="performer-input-native-hint" role="note">
                  {input.nativeSwitchHint}
                </p>
              )}
              <SourceSectionsList
                describe={describe}
                onPick={pick}
                onShowProcesses={() => setView('processes')}
                sections={hasPermissionIssue ? { ...sections, devices: [] } : sections}
              />
              <hr />
              <InputSettingsPanel showDeviceName={false} />
            </>
          )}
        </>
      )}
    </section>
  );
}
