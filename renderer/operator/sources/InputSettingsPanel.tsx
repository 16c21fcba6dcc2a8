import { useId } from 'react';
import type { LiveInputAcousticIntent, LiveInputDeviceKind } from '#engine';
import { useAudioRuntime } from '../../audio/runtime/audioRuntimeContexts';
import { useControlsActions, useControlsSelector } from '../../state/controlsContext';
import type { ControlsStoreSnapshot } from '../../state/controlsStore';
import { Switch } from '../../theme/Switch';

const PROCESSING_TOGGLES = [
  { key: 'echoCancellation', label: 'Echo cancellation' },
  { key: 'noiseSuppression', label: 'Noise suppression' },
  { key: 'autoGainControl', label: 'Automatic gain' },
] as const;
type ProcessingToggles = Readonly<Record<(typeof PROCESSING_TOGGLES)[number]['key'], boolean>>;

const INPUT_TYPES: readonly { value: 'auto' | LiveInputDeviceKind; label: string }[] = [
  { value: 'auto', label: 'Detect automatically' },
  { value: 'live', label: 'Microphone' },
  { value: 'system', label: 'Line or loopback' },
];
const ACOUSTIC_INTENTS: readonly { value: LiveInputAcousticIntent; label: string }[] = [
  { value: 'ambient', label: 'Music in the room' },
  { value: 'vocal', label: 'Voice' },
];

const readInputProcessingToggles = ({ controlsState }: ControlsStoreSnapshot): ProcessingToggles => ({
  echoCancellation: Boolean(controlsState.echoCancellation),
  noiseSuppression: Boolean(controlsState.noiseSuppression),
  autoGainControl: Boolean(controlsState.autoGainControl),
});

const areTogglesEqual = (a: ProcessingToggles, b: ProcessingToggles) =>
  PROCESSING_TOGGLES.every(({ key }) => a[key] === b[key]);

function SelectRow<Value extends string>({
  label,
  value,
  onChange,
  options,
}: {
  label: string;
  value: Value;
  onChange: (value: Value) => void;
  options: readonly { readonly value: Value; readonly label: string }[];
}) {
  const id = useId();
  return (
    <div className="input-setting">
      <label htmlFor={id}>{label}</label>
      <select id={id} onChange={({ target }) => onChange(target.value as Value)} value={value}>
        {options.map((option) => (
          <option key={option.value} value={option.value}>
            {option.label}
          </option>
        ))}
      </select>
    </div>
  );
}

function ToggleRow({
  label,
  checked,
  onChange,
}: {
  label: string;
  checked: boolean;
  onChange: (checked: boolean) => void;
}) {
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
  if (!deviceId) return <p className="source-hint">Pick an input first, then tune it here.</p>;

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
