/*
 * Shows one of three views: the manager, a picker for the current preset, or a notice that nothing
 * is saved. The form for saving follows unless the manager is open. No state lives here: the name
 * draft, the selection and the armed delete come in as props, so they survive the switch between
 * views. The picker's delete takes two presses, and the section's other actions that manage, load,
 * save or delete presets disarm it first.
 */
import type { PresetList } from '#engine';
import { Switch } from '../../theme/Switch';
import { ConfirmIcon, DeleteIcon, PresetsEmptyIcon, RestoreIcon } from './icons';
import { PresetManager } from './PresetManager';
import { WheelBlurSelect } from './WheelBlurSelect';
import './presets.css';

const RECALL_CAMERA_HINT = 'When on, loading a preset also moves the camera to the angle it was saved with.';
const KEPT_HERE_HINT = 'Mic, performance and diagnostics stay with this machine.';

/** What the section shows of the store, and what it asks of it. */
export interface PresetsSectionProps {
  presets: PresetList;
  /**
   * The draft in the save form, with any spaces still around it.
   */
  presetName: string;
  /**
   * Empty for the live, unsaved look.
   */
  selectedPresetName: string;
  presetsWriteFailed: boolean;
  /** Whether there is a view whose angle presets can keep. */
  cameraAvailable: boolean;
  recallCamera: boolean;
  /** Whether the camera has left the current preset's angle. */
  presetCameraEdited: boolean;
  onRecallCameraChange: (value: boolean) => void;
  onRestorePreset: () => void;
  /**
   * When absent, the picker shows names without slots and the manager has no slot fields.
   */
  onPresetSlotChange?: (name: string, slot: number) => boolean;
  setPresetName: (name: string) => void;
  /**
   * Takes no name. The form calls it only when the trimmed draft is not empty.
   */
  savePreset: () => void;
  loadPreset: (name: string) => void;
  deletePresets: (names: readonly string[]) => void;
  renamePreset: (from: string, to: string) => boolean;
  /** Kept by the sidebar, so that closing it loses nothing. */
  isManaging: boolean;
  setIsManaging: (value: boolean) => void;
  /** The preset whose delete button waits for its second press; empty for none. */
  armedDelete: string;
  setArmedDelete: (name: string) => void;
}

/**
 * Picks, restores and deletes the selected preset. The delete button appears only if the selection
 * is in the list, so the live look has none.
 */
function CurrentPreset({ armedDelete, setArmedDelete, ...props }: PresetsSectionProps) {
  const { presets, selectedPresetName: selected } = props;
  // Compares names instead of keeping a flag: if "Dusk" is armed and the selection changes to
  // "Dawn", the next press arms "Dawn" and deletes nothing. Without the first test, an empty
  // selection would count as armed.
  const isArmed = armedDelete !== '' && armedDelete === selected;
  const deleteLabel = `${isArmed ? 'Confirm delete' : 'Delete'} ${selected}`;
  return (
    <>
      <div className="control-label-line">
        <span className="control-label">Current preset</span>
        <button
          className="plain-button"
          onClick={() => {
            setArmedDelete('');
            props.setIsManaging(true);
          }}
          type="button"
        >
          Manage
        </button>
      </div>
      <div className="preset-current">
        <WheelBlurSelect
          aria-label="Saved presets"
          onChange={({ target }) => {
            setArmedDelete('');
            // The live entry has an empty value and loads nothing. The select is controlled, so it
            // goes on showing `selected`.
            if (target.value) props.loadPreset(target.value);
          }}
          value={selected}
        >
          <option value="">Live — unsaved</option>
          {presets.map(({ name, slot }) => (
            <option key={name} value={name}>
              {props.onPresetSlotChange && slot !== undefined ? `${slot} · ${name}` : name}
            </option>
          ))}
        </WheelBlurSelect>
        {props.presetCameraEdited && (
          <button
            aria-label={`Camera moved. Restore ${selected}`}
            className="preset-edited"
            onClick={props.onRestorePreset}
            title={`Camera moved away from ${selected}. Restore its look and angle.`}
            type="button"
          >
            <RestoreIcon /> Edited
          </button>
        )}
        {presets.some(({ name }) => name === selected) && (
          <button
            aria-label={deleteLabel}
            className="icon-button preset-delete"
            data-armed={isArmed || undefined}
            onClick={() => {
              // The first press stores the name, the second clears it and deletes. `isArmed` keeps
              // this render's value throughout the handler.
              setArmedDelete(isArmed ? '' : selected);
              if (isArmed) props.deletePresets([selected]);
            }}
            title={deleteLabel}
            type="button"
          >
            {isArmed ? <ConfirmIcon /> : <DeleteIcon />}
          </button>
        )}
      </div>
    </>
  );
}

/**
 * Saves under a new name or replaces a preset, and says beforehand which it will be.
 */
function SavePresetForm({
  presets,
  presetName,
  setPresetName,
  savePreset,
  setArmedDelete,
  ...props
}: PresetsSectionProps) {
  const name = presetName.trim();
  // An exact match after trimming: with "Dusk" saved, " Dusk " offers to replace it, but "dusk"
  // offers a new preset.
  const replaces = presets.some((preset) => preset.name === name);
  const submitLabel = replaces ? `Replace ${name}` : 'Save preset';
  return (
    <form
      className="preset-save"
      onSubmit={(event) => {
        // Stops the browser from submitting the form itself, which would load the page anew.
        event.preventDefault();
        // The button is only marked with `aria-disabled` and can still be pressed, and Enter
        // submits too, so empty names have to be stopped here.
        if (!name) return;
        setArmedDelete('');
        savePreset();
      }}
    >
      <div className="control-label-line">
        <label className="control-label" htmlFor="preset-name">
          Save current settings
        </label>
        <span
          className="preset-hint"
          title={`Presets keep the look${props.cameraAvailable ? ' and the current camera angle' : ''}. ${KEPT_HERE_HINT}`}
        >
          {props.cameraAvailable ? 'Look and angle' : 'Look only'}
        </span>
      </div>
      <div className="preset-current">
        <input
          aria-label="Preset name"
          autoComplete="off"
          className="control-text"
          id="preset-name"
          onChange={(event) => setPresetName(event.target.value)}
          placeholder="Name this preset"
          value={presetName}
        />
        <button
          aria-disabled={!name}
          aria-label={submitLabel}
          className="text-button"
          title={submitLabel}
          type="submit"
        >
          {replaces ? 'Replace' : 'Save'}
        </button>
      </div>
      {props.presetsWriteFailed && (
        <p className="controls-alert" role="alert">
          Couldn’t save presets on this device. Free up storage and try again.
        </p>
      )}
    </form>
  );
}

/** Saved looks at the top of the sidebar: recall one, keep the one on screen, or tidy them up. */
export function PresetsSection(props: PresetsSectionProps) {
  // `isManaging` is taken as given; the sidebar passes true only while there are presets, so the
  // manager does not meet an empty list.
  const { presets, isManaging, setIsManaging, setArmedDelete } = props;
  const count = `${presets.length} saved`;
  return (
    <section aria-label="Presets" className="presets-section">
      <div className="control-label-line">
        <h2>Presets</h2>
        {/* Nothing else says that a preset was saved, or is gone. */}
        <span aria-label={count} aria-live="polite" className="preset-count" role="note">
          {count}
        </span>
        {props.cameraAvailable && (
          <span className="preset-recall" title={RECALL_CAMERA_HINT}>
            <span aria-hidden="true">Recall camera</span>
            <Switch
              aria-label="Recall camera"
              checked={props.recallCamera}
              onChange={props.onRecallCameraChange}
            />
          </span>
        )}
      </div>
      {isManaging ? (
        <PresetManager
          onDelete={(names) => {
            // The manager has its own armed state. This clears the picker's, so that no name stays
            // armed once its preset may be gone.
            setArmedDelete('');
            props.deletePresets(names);
          }}
          onDone={() => setIsManaging(false)}
          onRename={props.renamePreset}
          onSlotChange={props.onPresetSlotChange}
          presets={presets}
        />
      ) : presets.length > 0 ? (
        <CurrentPreset {...props} />
      ) : (
        <output aria-label="No saved presets" className="presets-empty">
          <PresetsEmptyIcon />
          <span>
            <strong>No presets yet</strong>
            <br />
            Name this setup below to keep it for later.
          </span>
        </output>
      )}
      {!isManaging && <SavePresetForm {...props} />}
    </section>
  );
}
