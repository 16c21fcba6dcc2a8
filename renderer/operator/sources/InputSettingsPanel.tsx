/*
 * Shows the settings of the selected live input and passes each change straight on, keeping no
 * copy of the values. The device, its type and what it is tuned for come from the audio runtime,
 * the processing switches from the controls store. Tuning and switches appear only while the
 * runtime's device kind is 'live', whether or not an override is set.
 */
import { useId } from 'react';
import type { LiveInputAcousticIntent, LiveInputDeviceKind } from '#engine';
import { useAudioRuntime } from '../../audio/runtime/audioRuntimeContexts';
import { useControlsActions, useControlsSelector } from '../../state/controlsContext';
import type { ControlsStoreSnapshot } from '../../state/controlsStore';
import { Switch } from '../../theme/Switch';
import { SelectRow } from './SelectRow';

/**
 * The literal keys also form the type below, so a key added here won't compile until the selector
 * returns it too.
 */
const PROCESSING_TOGGLES = [
  { key: 'echoCancellation', label: 'Echo cancellation' },
  { key: 'noiseSuppression', label: 'Noise suppression' },
  { key: 'autoGainControl', label: 'Automatic gain' },
] as const;
type ProcessingToggles = Readonly<Record<(typeof PROCESSING_TOGGLES)[number]['key'], boolean>>;

/**
 * 'auto' is not a device kind but stands for having no override.
 */
const INPUT_TYPES: readonly { value: 'auto' | LiveInputDeviceKind; name: string }[] = [
  { value: 'auto', name: 'Detect automatically' },
  { value: 'live', name: 'Microphone' },
  { value: 'system', name: 'Line or loopback' },
];
/**
 * Any intent other than 'vocal' is shown as 'ambient', a missing one included.
 */
const ACOUSTIC_INTENTS: readonly { value: LiveInputAcousticIntent; name: string }[] = [
  { value: 'ambient', name: 'Music in the room' },
  { value: 'vocal', name: 'Voice' },
];

/**
 * A flag that is not set yet counts as off, so the switches always get a real boolean.
 */
const readInputProcessingToggles = ({ controlsState }: ControlsStoreSnapshot): ProcessingToggles => ({
  echoCancellation: Boolean(controlsState.echoCancellation),
  noiseSuppression: Boolean(controlsState.noiseSuppression),
  autoGainControl: Boolean(controlsState.autoGainControl),
});

/**
 * The selector builds a new object on each call, so two results can only be matched flag by flag,
 * not by identity.
 */
const areTogglesEqual = (a: ProcessingToggles, b: ProcessingToggles) =>
  PROCESSING_TOGGLES.every(({ key }) => a[key] === b[key]);

function ToggleRow({
  label,
  checked,
  onChange,
}: {
  label: string;
  checked: boolean;
  onChange: (checked: boolean) => void;
}) {
  // Each row needs an id of its own, or a label would point at another row's switch.
  const id = useId();
  return (
    <div className="input-setting">
      <label htmlFor={id}>{label}</label>
      <Switch checked={checked} id={id} onChange={onChange} />
    </div>
  );
}

/** What the chosen input is, and how it is listened to. */
export function InputSettingsPanel({ showDeviceName = true }: { showDeviceName?: boolean }) {
  const runtime = useAudioRuntime()!;
  const toggles = useControlsSelector(readInputProcessingToggles, areTogglesEqual);
  const { updateControl } = useControlsActions();
  const { selectedLiveDeviceId: deviceId, selectedLiveDeviceLabel } = runtime;
  // This exit must stay below the hooks, which React needs in the same order on each render, with
  // or without a device.
  if (!deviceId) return <p className="source-hint">Pick an input first, then tune it here.</p>;

  // An empty label falls back as well, which ?? would let through.
  const name = selectedLiveDeviceLabel || 'Audio input';
  return (
    <div className="input-settings">
      {showDeviceName && (
        <p className="input-settings-device" title={name}>
          {name}
        </p>
      )}
      <SelectRow
        label="Input type"
        onChange={(kind) => {
          // Clearing the override brings the select back to 'auto' through the fallback in its
          // value, so 'auto' itself is never saved.
          if (kind === 'auto') runtime.clearDeviceKindOverride(deviceId);
          else runtime.saveDeviceKindOverride(deviceId, kind);
        }}
        options={INPUT_TYPES}
        value={runtime.selectedLiveInputDeviceKindOverride ?? 'auto'}
      />
      {runtime.selectedLiveInputDeviceKind === 'live' && (
        <>
          <SelectRow
            label="Tuned for"
            onChange={runtime.setLiveInputAcousticIntent}
            options={ACOUSTIC_INTENTS}
            value={runtime.liveInputAcousticIntent === 'vocal' ? 'vocal' : 'ambient'}
          />
          {PROCESSING_TOGGLES.map(({ key, label }) => (
            <ToggleRow
              checked={toggles[key]}
              key={key}
              label={label}
              onChange={(isOn) => updateControl(key, isOn)}
            />
          ))}
        </>
      )}
    </div>
  );
}
