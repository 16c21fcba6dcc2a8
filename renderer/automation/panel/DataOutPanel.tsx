/*
 * Shows the settings of the outgoing data stream and turns each edit into a partial change of its
 * config. Nothing is kept here: switch, host, port and rate are drawn from the config, and an edit
 * shows as stored when a new config comes back. The two text fields keep their own drafts
 * meanwhile and hold back what can't be sent yet.
 */
import { memo } from 'react';
import { STRUCTURE_EXPORT_UPDATE_RATES, type StructureExportConfig } from '#shared';
import { ControlIoCard, ControlIoError } from './ControlIoCard';
import type { ControlIoView } from './controlIoStatus';
import { DraftField } from './DraftField';

/** Where the modal structure of the sound is streamed to. */
export const DataOutPanel = memo(function DataOutPanel({
  config,
  view,
  statusTitle,
  error,
  isBusy,
  disabled,
  updateStructureExport,
}: {
  /**
   * The panel is memoized with a shallow comparison, so a change must arrive as a new object; one
   * mutated in place wouldn't be drawn.
   */
  config: StructureExportConfig;
  view: ControlIoView;
  statusTitle: string;
  error: string | null;
  isBusy: boolean;
  disabled: boolean;
  /**
   * Takes just the fields that change. A port arrives as text and is sent as a number, "9000" as
   * 9000; an emptied port field sends nothing, so it doesn't become 0.
   */
  updateStructureExport: (change: Partial<StructureExportConfig>) => void;
}) {
  // Disabled counts as busy for the fields as well. A field that has the focus stays editable
  // while disabled, and it is the busy flag that makes its text wait until sending is possible
  // again.
  const fieldProps = { disabled, isBusy: isBusy || disabled };
  return (
    <ControlIoCard
      enable={{
        label: 'Enable OSC data',
        isOn: config.enabled,
        isBusy,
        disabled,
        onPress: () => updateStructureExport({ enabled: !config.enabled }),
      }}
      help="Stream audio-derived modal structure data to TouchDesigner, Max, or another OSC receiver."
      name="OSC Data Out"
      statusTitle={statusTitle}
      view={view}
    >
      <div className="control-io-address">
        <DraftField
          {...fieldProps}
          label="OSC data target host"
          name="Host"
          onEdit={(targetHost) => updateStructureExport({ targetHost })}
          value={config.targetHost}
        />
        <DraftField
          {...fieldProps}
          isPort
          label="OSC data target port"
          name="Port"
          onEdit={(port) => updateStructureExport({ targetPort: Number(port) })}
          value={config.targetPort}
        />
      </div>
      <div className="control-io-row">
        <span className="control-io-name">Rate</span>
        <div className="control-io-rates">
          {STRUCTURE_EXPORT_UPDATE_RATES.map((updateRateHz) => (
            <button
              aria-disabled={isBusy || disabled}
              aria-label={`${updateRateHz} Hz OSC data update rate`}
              aria-pressed={updateRateHz === config.updateRateHz}
              className="control-io-rate"
              key={updateRateHz}
              onClick={() => updateStructureExport({ updateRateHz })}
              type="button"
            >
              {updateRateHz} Hz
            </button>
          ))}
        </div>
      </div>
      <ControlIoError name="OSC data" text={error} />
    </ControlIoCard>
  );
});
