/*
 * Draws the button with its three status dots and, while it is open, the sheet with the OSC, MIDI
 * and data panels. On each render the automation state and the output's props are boiled down to
 * labels, variants and errors, which the button and the panels share. Changes leave by two ways:
 * OSC and MIDI patches through `configure`, Data Out through `onStructureExportChange`, whose
 * refusal is caught and shown. The refs let the callbacks read the newest state without changing
 * their identity along with it.
 */
import { useCallback, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { readErrorMessage } from '#engine';
import {
  type MidiPortInfo,
  normalizeStructureExportConfig,
  type ParameterAutomationMidiConfig,
  type ParameterAutomationOscConfig,
  type StructureExportConfig,
} from '#shared';
import { StatusDot } from './ControlIoCard';
import { ControlIoFooter, ControlIoSheet, type ControlIoTab } from './ControlIoSheet';
import {
  describeControlIoStatus,
  describeMidiInputStatus,
  describeMidiRecovery,
  describeOscInputStatus,
  describeStructureExportStatus,
  describeStructureExportStatusTitle,
  formatAutomationReadout,
  formatAutomationReadoutTitle,
  readStatusMessage,
  readStructureExportStatus,
  readStructureExportVariant,
  sumAutomationCounters,
} from './controlIoStatus';
import { DataOutPanel } from './DataOutPanel';
import { ControlIoIcon } from './icons';
import { MidiInPanel } from './MidiInPanel';
import { OscInPanel } from './OscInPanel';
import { buildOscReferenceText } from './oscReferenceText';
import { placeControlIoSheet } from './placeControlIoSheet';
import { useUnchanged } from './shareUnchanged';
import { useFloatingPlacement } from './useFloatingPlacement';
import { useParameterAutomation } from './useParameterAutomation';
import { useRecentlyActive } from './useRecentlyActive';
import './controlIo.css';

/**
 * One shared list, because a fresh `[]` on each render would look like new ports to whoever
 * compares props.
 */
const NO_PORTS: readonly MidiPortInfo[] = [];

/** What the show bar hands to its Control I/O button. */
export interface ControlIoButtonProps {
  /** The bar has one sheet open at a time, and this is it. */
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
  /** The main process's status of the program output. */
  readonly outputStatus: unknown;
  /** A change of the output is on its way. */
  readonly outputBusy: boolean;
  /**
   * When false, Data Out can't be changed, except that a running export may still be switched off.
   */
  readonly rendererEligible: boolean;
  /**
   * Without settings in here, those found in the output's status are shown instead.
   */
  readonly selectedOutputConfig: { readonly structureExport?: StructureExportConfig } | null;
  /**
   * May return a promise; when it rejects, its message shows in the Data Out panel. Left out, it
   * disables that panel.
   */
  readonly onStructureExportChange?: (config: StructureExportConfig) => unknown;
}

/** How everything stands that plays Tessel or listens to it, at a glance; a press opens the settings. */
export function ControlIoButton({
  open,
  onOpenChange,
  outputStatus,
  outputBusy,
  rendererEligible,
  selectedOutputConfig,
  onStructureExportChange,
}: ControlIoButtonProps) {
  // Serves twice: the sheet is placed by this button, and gets it as its opener.
  const buttonRef = useRef<HTMLButtonElement>(null);
  // The tab and the target to learn are kept here and not in the sheet, which is unmounted when it
  // closes, so both are still chosen when it opens again.
  const [tab, setTab] = useState<ControlIoTab>('osc');
  const [learnKey, setLearnKey] = useState('densityGain');
  // Stays until a later change goes through, and is shown ahead of the error that the output
  // itself reports.
  const [exportRefusal, setExportRefusal] = useState<string | null>(null);
  const automation = useParameterAutomation();
  const { available, busy, config, status, configure } = automation;
  const placement = useFloatingPlacement(open && available, buttonRef, placeControlIoSheet);

  const oscView = useUnchanged(describeOscInputStatus(automation));
  const midiView = useUnchanged(describeMidiInputStatus(automation));
  const recovery = useUnchanged(describeMidiRecovery(automation));
  const exportStatus = readStructureExportStatus(outputStatus);
  // The selected configuration goes before what the main process reports, so a fresh choice shows
  // before the output has caught up with it.
  const exportSettings = selectedOutputConfig?.structureExport ?? exportStatus;
  const exportConfig = useUnchanged(normalizeStructureExportConfig(exportSettings));
  const exportLabel = describeStructureExportStatus(exportStatus, exportConfig);
  const exportVariant = readStructureExportVariant(exportStatus, exportConfig);
  const isExportDisabled = !rendererEligible || !onStructureExportChange;

  const counters = sumAutomationCounters(status);
  const recentlyActive = useRecentlyActive(counters.accepted);
  const whole = describeControlIoStatus({
    enabled: config.enabled,
    oscView,
    midiView,
    structureExportVariant: exportVariant,
    recentlyActive,
  });

  // Sends just the fields that changed, under their own section, so that two quick edits don't
  // undo each other. `void` drops the result: the panels have nothing to wait for.
  const updateOsc = useCallback(
    (osc: Partial<ParameterAutomationOscConfig>) => void configure({ osc }),
    [configure],
  );
  const updateMidi = useCallback(
    (midi: Partial<ParameterAutomationMidiConfig>) => void configure({ midi }),
    [configure],
  );
  const newestExport = useRef(exportConfig);
  // Each render sets this back to the settings in force; between renders `updateStructureExport`
  // runs ahead of them.
  newestExport.current = exportConfig;
  const updateStructureExport = useCallback(
    async (change: Partial<StructureExportConfig>) => {
      // Read from the ref, not from `exportConfig`: if a host and then a port change before the
      // next render, the second change starts from the new host and sends both, where the rendered
      // value would bring the old host back.
      const before = newestExport.current;
      // Switching off passes even when the panel is disabled, so an export that runs can be
      // stopped after the renderer is no longer eligible. If it is off already, this is false and
      // the change is dropped.
      const isSwitchingOff = change.enabled === false && before.enabled;
      if (isExportDisabled && !isSwitchingOff) return;
      // Two fields that go at once each send what was left in them.
      newestExport.current = normalizeStructureExportConfig({ ...before, ...change }, before);
      try {
        // The await inside the `try` catches a handler that throws at once as well as a promise
        // that rejects.
        await onStructureExportChange?.(newestExport.current);
        // Cleared after success and not before the call, so an old refusal stays readable while
        // the next try is on its way.
        setExportRefusal(null);
      } catch (error) {
        setExportRefusal(readErrorMessage(error));
      }
    },
    [isExportDisabled, onStructureExportChange],
  );
  const newest = useRef(automation);
  // Lets `readReferenceText` keep its identity for good and still describe the configuration and
  // status of the moment it is called.
  newest.current = automation;
  const readReferenceText = useCallback(
    () => buildOscReferenceText(newest.current.config, newest.current.status),
    [],
  );

  // The message of the input counts only while its state is an error; those of the query and the
  // output show whenever there is one. `||` also passes over an empty query message, to the one
  // about advertising.
  const oscErrors = useUnchanged({
    osc: status?.osc.state === 'error' ? readStatusMessage(status.lastErrorMessage) : null,
    query: readStatusMessage(
      status?.osc.query.lastErrorMessage || status?.osc.query.advertise.lastErrorMessage,
    ),
    output: readStatusMessage(status?.osc.output.lastErrorMessage),
  });
  const midiErrors = useUnchanged({
    input: readStatusMessage(status?.midi.lastErrorMessage),
    output: readStatusMessage(status?.midi.outputErrorMessage),
  });
  // An export that is switched off hides the error left over from when it ran.
  const exportError = exportConfig.enabled ? readStatusMessage(exportStatus?.lastErrorMessage) : null;
  const exportView = useUnchanged({ label: exportLabel, variant: exportVariant });
  // Has to stand below all the hooks, as React needs the same hooks in the same order on every
  // render.
  if (!available) return null;
  const label = `Control I/O: ${whole.label}`;
  // The sheet waits for a placement as well as for `open`, and is put into the body, where the
  // bar's own layout and clipping don't reach it.
  return (
    <>
      <button
        aria-expanded={open}
        aria-haspopup="dialog"
        aria-label={label}
        className="control-io-button icon-button"
        onClick={() => onOpenChange(!open)}
        ref={buttonRef}
        title={label}
        type="button"
      >
        <ControlIoIcon />
        <span className="control-io-dots">
          <StatusDot title={`OSC In: ${oscView.label}`} variant={oscView.variant} />
          <StatusDot title={`MIDI In: ${midiView.label}`} variant={midiView.variant} />
          <StatusDot title={`OSC Data Out: ${exportLabel}`} variant={exportVariant} />
        </span>
      </button>
      {open &&
        placement &&
        createPortal(
          <ControlIoSheet
            footer={
              <ControlIoFooter
                isBusy={busy}
                onPersistModeChange={(persistMode) => configure({ persistMode })}
                persistMode={config.persistMode}
                readout={formatAutomationReadout(counters, status?.lastRejectionReason)}
                readoutTitle={formatAutomationReadoutTitle(counters, status?.lastRejectionReason)}
              />
            }
            onClose={() => onOpenChange(false)}
            onTabChange={setTab}
            openerRef={buttonRef}
            panels={{
              osc: (
                <OscInPanel
                  errors={oscErrors}
                  isBusy={busy}
                  osc={config.osc}
                  readReferenceText={readReferenceText}
                  updateOsc={updateOsc}
                  view={oscView}
                />
              ),
              midi: (
                <MidiInPanel
                  errors={midiErrors}
                  inputs={status?.midi.inputs ?? NO_PORTS}
                  isBusy={busy}
                  learnKey={learnKey}
                  midi={config.midi}
                  onLearnKeyChange={setLearnKey}
                  outputs={status?.midi.outputs ?? NO_PORTS}
                  recovery={recovery}
                  updateMidi={updateMidi}
                  view={midiView}
                />
              ),
              data: (
                <DataOutPanel
                  config={exportConfig}
                  disabled={isExportDisabled}
                  error={exportRefusal ?? exportError}
                  isBusy={outputBusy}
                  statusTitle={describeStructureExportStatusTitle(exportStatus, exportConfig)}
                  updateStructureExport={updateStructureExport}
                  view={exportView}
                />
              ),
            }}
            placement={placement}
            tab={tab}
            variants={{ osc: oscView.variant, midi: midiView.variant, data: exportVariant }}
          />,
          document.body,
        )}
    </>
  );
}
