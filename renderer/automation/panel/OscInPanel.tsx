/*
 * Draws the card for OSC input from the settings, view and error texts handed in by its parent. It
 * keeps no copy of the settings: a toggle or an edited field calls `updateOsc` with the one field
 * that changes, and the card shows the new value once it comes back through `osc`. The only state
 * here belongs to the copy button, which shows for a moment how the last copy went.
 */
import { memo, useEffect, useState } from 'react';
import type { ParameterAutomationConfig, ParameterAutomationOscConfig } from '#shared';
import { ConfirmIcon } from '../../operator/controls/icons';
import { ControlIoCard, ControlIoError, ControlIoToggleRow } from './ControlIoCard';
import type { ControlIoView } from './controlIoStatus';
import { DraftField } from './DraftField';
import { CopyIcon, FailedIcon } from './icons';
import { writeClipboardText } from './writeClipboardText';

/**
 * How long the button shows the outcome of a copy before it goes back to idle.
 */
const COPY_STATE_MS = 1100;

/**
 * The keys double as the states of the button and as its `data-state`, so a new state needs a face
 * here first.
 */
const COPY_FACES = {
  idle: { label: 'Copy OSC reference', Glyph: CopyIcon },
  copied: { label: 'Copied OSC reference', Glyph: ConfirmIcon },
  error: { label: 'Copy OSC reference failed', Glyph: FailedIcon },
} as const;

function CopyReferenceButton({ isBusy, readText }: { isBusy: boolean; readText: () => string }) {
  const [state, setState] = useState<keyof typeof COPY_FACES>('idle');
  // The timer hangs on the state, not on the click. A second copy with the same outcome leaves the
  // state as it is, so the first timer runs on; a different outcome clears it and starts anew. The
  // cleanup also stops it when the button goes away.
  useEffect(() => {
    if (state === 'idle') return;
    const timer = setTimeout(() => setState('idle'), COPY_STATE_MS);
    return () => clearTimeout(timer);
  }, [state]);
  const { label, Glyph } = COPY_FACES[state];
  // The text is asked for at the click, so it tells of the settings at that moment. Both outcomes
  // are handled here, so a failed write ends as a face on the button and not as an unhandled
  // rejection.
  const copy = () =>
    writeClipboardText(readText()).then(
      () => setState('copied'),
      () => setState('error'),
    );
  return (
    <button
      aria-disabled={isBusy}
      aria-label={label}
      className="control-io-copy"
      data-state={state}
      onClick={copy}
      title={label}
      type="button"
    >
      <Glyph key={state} />
    </button>
  );
}

/** Where OSC comes in, and which controller hears back. */
export const OscInPanel = memo(function OscInPanel({
  osc,
  view,
  errors,
  isBusy,
  readReferenceText,
  updateOsc,
}: {
  osc: ParameterAutomationConfig['osc'];
  view: ControlIoView;
  errors: { readonly osc: string | null; readonly query: string | null; readonly output: string | null };
  isBusy: boolean;
  readReferenceText: () => string;
  /**
   * Takes just the fields that change. Ports are turned into numbers before they get here, as the
   * fields hand over what was typed.
   */
  updateOsc: (change: Partial<ParameterAutomationOscConfig>) => void;
}) {
  return (
    <ControlIoCard
      enable={{
        label: 'OSC control input',
        isOn: osc.enabled,
        isBusy,
        // The new value is the opposite of the one last passed in, not of a local one.
        onPress: () => updateOsc({ enabled: !osc.enabled }),
      }}
      name="OSC In"
      view={view}
    >
      <div className="control-io-address">
        <DraftField
          isBusy={isBusy}
          name="Host"
          onEdit={(listenHost) => updateOsc({ listenHost })}
          value={osc.listenHost}
        >
          <CopyReferenceButton isBusy={isBusy} readText={readReferenceText} />
        </DraftField>
        <DraftField
          isBusy={isBusy}
          isPort
          name="Port"
          onEdit={(port) => updateOsc({ listenPort: Number(port) })}
          value={osc.listenPort}
        />
      </div>
      <ControlIoToggleRow
        help="Make Tessel's OSC controls available and discoverable on your local network."
        isBusy={isBusy}
        isOn={osc.advertiseOnLocalNetwork}
        label="Advertise controls on local network"
        name="LAN discovery"
        onPress={() => updateOsc({ advertiseOnLocalNetwork: !osc.advertiseOnLocalNetwork })}
      />
      <ControlIoToggleRow
        help="Send Tessel's current control values over OSC. Turn off to stop."
        isBusy={isBusy}
        isOn={osc.outputEnabled}
        label="OSC controller output"
        name="Controller output"
        onPress={() => updateOsc({ outputEnabled: !osc.outputEnabled })}
      />
      {osc.outputEnabled && (
        <div className="control-io-address">
          <DraftField
            isBusy={isBusy}
            label="OSC controller output host"
            name="Output host"
            onEdit={(outputHost) => updateOsc({ outputHost })}
            value={osc.outputHost}
          />
          <DraftField
            isBusy={isBusy}
            isPort
            label="OSC controller output port"
            name="Output port"
            onEdit={(port) => updateOsc({ outputPort: Number(port) })}
            value={osc.outputPort}
          />
        </div>
      )}
      <ControlIoError name="OSC" text={errors.osc} />
      <ControlIoError name="OSCQuery" text={errors.query} />
      <ControlIoError name="OSC controller output" text={errors.output} />
    </ControlIoCard>
  );
});
