/*
 * Lists the saved presets for tidying: ticked ones are deleted together in two presses, and one at
 * a time can be renamed. The list belongs to the caller; this component asks for changes through
 * callbacks and draws whatever `presets` comes back. Ticks are kept by name, so they survive a new
 * order, while the anchor for Shift is a row index. Clicks that change ticks go through `select`,
 * which disarms the delete button, so a confirmation applies to the selection it was armed for.
 */
import { type MouseEvent, useEffect, useRef, useState } from 'react';
import type { PresetList } from '#engine';
import { useArmed } from '../../page/useArmed';
import { RenameIcon } from './icons';
import { PresetRenameField } from './PresetRenameField';
import { PresetSlotInput } from './PresetSlotInput';
import { formatPresetCount, formatPresetDate } from './presetLabels';

const PRESET_DELETE_ARM_MS = 3000;

interface Rename {
  /**
   * The name as stored. It finds the row being edited and stays fixed while `text` changes.
   */
  readonly name: string;
  /**
   * The draft as typed; it is trimmed only on commit.
   */
  readonly text: string;
  readonly error: string | null;
}

interface PresetManagerProps {
  /** Newest first. */
  presets: PresetList;
  onDelete: (names: readonly string[]) => void;
  /**
   * False means refused, and the rename then fails with a message or is dropped.
   */
  onRename: (from: string, to: string) => boolean;
  /** Absent where presets have no slots. */
  onSlotChange?: (name: string, slot: number) => boolean;
  onDone: () => void;
}

/** Tidies the saved presets: tick and delete, rename, and give slots. */
export function PresetManager({ presets, onDelete, onRename, onSlotChange, onDone }: PresetManagerProps) {
  const rootRef = useRef<HTMLDivElement>(null);
  const selectAllRef = useRef<HTMLInputElement>(null);
  // The row clicked last, where a Shift-click's range begins; null until the first click.
  const anchor = useRef<number | null>(null);
  const [ticked, setTicked] = useState<ReadonlySet<string>>(new Set());
  const [armed, setArmed] = useArmed<true>(PRESET_DELETE_ARM_MS);
  const isArmed = armed !== null;
  const [rename, setRename] = useState<Rename | null>(null);
  // Ticks whose presets have gone are left out here, so they are neither counted nor deleted.
  const selected = presets.filter(({ name }) => ticked.has(name));
  const areAllSelected = selected.length === presets.length;

  // The next Escape is the manager's.
  useEffect(() => rootRef.current?.focus(), []);
  useEffect(() => {
    // `indeterminate` exists only as a DOM property, hence the ref. With 2 of 5 ticked the box
    // shows the mixed state; with 0 or 5 it does not.
    if (selectAllRef.current) selectAllRef.current.indeterminate = selected.length > 0 && !areAllSelected;
  }, [selected.length, areAllSelected]);

  const select = (names: Iterable<string>) => {
    setArmed(null);
    setTicked(new Set(names));
  };

  // Gives the whole range the clicked row's new state. With rows A to E, a click on A ticks it;
  // Shift-click on D then ticks A to D and moves the anchor to D. Shift-click on B, now ticked,
  // unticks B to D and leaves A.
  const tick = (index: number, isRange: boolean) => {
    const isTicked = !ticked.has(presets[index]!.name);
    const from = isRange && anchor.current !== null ? anchor.current : index;
    // The range may run upwards, so the ends are sorted; `slice` leaves out its end, hence the 1.
    const range = presets.slice(Math.min(from, index), Math.max(from, index) + 1);
    const names = new Set(selected.map(({ name }) => name));
    for (const { name } of range) {
      if (isTicked) names.add(name);
      else names.delete(name);
    }
    anchor.current = index;
    select(names);
  };

  // The first press arms, the second disarms and deletes. `isArmed` is this render's value, so the
  // test still sees the state from before the press.
  const pressDelete = () => {
    setArmed(isArmed ? null : true);
    if (!isArmed) return;
    onDelete(selected.map(({ name }) => name));
    setTicked(new Set());
  };

  // Enter asks to keep the field open on an error; leaving the field does not, so a name already
  // taken is then dropped without a message. An empty or unchanged name closes the field and calls
  // nothing.
  const commitRename = ({ keepOpenOnError }: { keepOpenOnError: boolean }) => {
    if (!rename) return;
    const { name } = rename;
    const text = rename.text.trim();
    const fail = (error: string) => setRename(keepOpenOnError ? { ...rename, error } : null);
    if (!text || text === name) setRename(null);
    else if (presets.some((preset) => preset.name === text)) fail(`A preset named "${text}" already exists.`);
    else if (!onRename(name, text)) fail("Couldn't rename that preset.");
    else {
      // The old name may come to be another preset's, which nobody has ticked.
      setTicked(new Set([...ticked].map((other) => (other === name ? text : other))));
      setRename(null);
    }
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only listens for the Escape of what is inside
    <div
      className="preset-manager"
      onKeyDown={(event) => {
        // During a rename, Escape belongs to the name field. Otherwise it ends managing and stops
        // here, so the same press does not travel on to the sidebar.
        if (event.key !== 'Escape' || rename) return;
        event.stopPropagation();
        onDone();
      }}
      ref={rootRef}
      tabIndex={-1}
    >
      <div className="control-label-line">
        <label className="preset-select-all">
          <input
            aria-label="Select all presets"
            checked={areAllSelected}
            onChange={() => select(areAllSelected ? [] : presets.map(({ name }) => name))}
            ref={selectAllRef}
            type="checkbox"
          />
          {selected.length > 0 ? `${selected.length} selected` : 'Select all'}
        </label>
        <button className="plain-button" onClick={onDone} type="button">
          Done
        </button>
      </div>
      <ul aria-label="Saved presets" className="preset-list">
        {presets.map((preset, index) => {
          const { name } = preset;
          const isRenamed = rename?.name === name;
          // The tick box is read-only and relies on its click bubbling up to this handler, as does
          // the Space key, which makes a click. Slot fields, name fields and buttons are excluded;
          // `closest` also catches a click on an icon inside a button.
          const pressRow = (event: MouseEvent) => {
            const isField = (event.target as Element).closest('input:not([type="checkbox"]), button');
            if (!isField && !isRenamed) tick(index, event.shiftKey);
          };
          return (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the row's tick box is there for the keyboard
            <li
              className="preset-row"
              data-selected={ticked.has(name) || undefined}
              key={name}
              onClick={pressRow}
            >
              <input aria-label={`Select ${name}`} checked={ticked.has(name)} readOnly type="checkbox" />
              {onSlotChange && <PresetSlotInput onSlotChange={onSlotChange} preset={preset} />}
              {isRenamed ? (
                <PresetRenameField
                  isInvalid={rename.error !== null}
                  name={name}
                  onCancel={() => setRename(null)}
                  onChange={(text) => setRename({ name, text, error: null })}
                  onCommit={commitRename}
                  text={rename.text}
                />
              ) : (
                <>
                  <span className="preset-name">{name}</span>
                  <span className="preset-date">{formatPresetDate(preset.createdAt)}</span>
                  <button
                    aria-label={`Rename ${name}`}
                    className="preset-rename-button"
                    onClick={() => {
                      setArmed(null);
                      setRename({ name, text: name, error: null });
                    }}
                    title="Rename"
                    type="button"
                  >
                    <RenameIcon />
                  </button>
                </>
              )}
            </li>
          );
        })}
      </ul>
      {rename?.error && (
        <p className="controls-alert" role="alert">
          {rename.error}
        </p>
      )}
      <button
        aria-disabled={selected.length === 0}
        className="preset-delete-selected"
        data-armed={isArmed || undefined}
        onClick={pressDelete}
        type="button"
      >
        {selected.length === 0
          ? 'Select presets to delete'
          : `${isArmed ? 'Confirm: delete' : 'Delete'} ${formatPresetCount(selected.length)}`}
      </button>
    </div>
  );
}
