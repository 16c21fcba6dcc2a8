/*
 * Lists the learned mappings and offers to relearn or remove each, or to clear them all after a
 * second press. The mappings and learn targets come from the config; removals go back as whole new
 * lists, while a relearn is handed to the parent. The sole state here is whether the clear button
 * is armed.
 */
import { useEffect } from 'react';
import {
  buildMidiSourceKey,
  type ParameterAutomationLearnTarget,
  type ParameterAutomationMidiConfig,
  type ParameterAutomationMidiMapping,
} from '#shared';
import { DeleteIcon, RestoreIcon } from '../../operator/controls/icons';
import { useArmed } from '../../page/useArmed';
import { describeMappingTarget, formatMidiRoute, isLearnedAgain, isOfOtherInput } from './midiMappingTexts';

const CLEAR_ARM_MS = 3000;

/** Which controller drives what, each to be learned again or removed. */
export function MidiMappings({
  mappings,
  selectedInputId,
  learnTargets,
  isBusy,
  onRelearn,
  updateMidi,
}: {
  mappings: readonly ParameterAutomationMidiMapping[];
  selectedInputId: string | null;
  /**
   * Matched against each mapping to tell whether its row is being learned again.
   */
  learnTargets: readonly ParameterAutomationLearnTarget[];
  isBusy: boolean;
  /**
   * The flag says what the press means: true when this row is already relearning, so the same
   * button starts and cancels.
   */
  onRelearn: (mapping: ParameterAutomationMidiMapping, isCancel: boolean) => void;
  updateMidi: (change: Partial<ParameterAutomationMidiConfig>) => void;
}) {
  const [armed, setArmed] = useArmed<true>(CLEAR_ARM_MS);
  const isEmpty = mappings.length === 0;
  // Removing the last row takes the clear button away while it may still be armed. Disarming here
  // keeps the button from returning as "Confirm clear" with the next mapping, where a single press
  // would wipe it.
  useEffect(() => {
    if (isEmpty) setArmed(null);
  }, [isEmpty, setArmed]);

  const pressClear = () => {
    // Setting the state doesn't change armed within this call, so the next line still sees the
    // value from before the press. The first press arms and sends nothing; the second disarms and
    // clears.
    setArmed(armed ? null : true);
    // Pending learns go together with the mappings, in one update.
    if (armed) updateMidi({ learnTargets: [], mappings: [] });
  };
  // Removing a mapping also drops a relearn pending for it, while learns for other targets stay
  // armed. Mappings are compared by source key and not by object, so whatever shares that key goes
  // too; the same key identifies the rows, which relies on one mapping for each source.
  const remove = (mapping: ParameterAutomationMidiMapping) =>
    updateMidi({
      learnTargets: learnTargets.filter((target) => !isLearnedAgain(target, mapping)),
      mappings: mappings.filter((other) => buildMidiSourceKey(other) !== buildMidiSourceKey(mapping)),
    });

  return (
    <section aria-label="MIDI mappings" className="control-io-mappings">
      <header>
        <h3>Mappings</h3>
        <span>
          {mappings.length} {mappings.length === 1 ? 'mapping' : 'mappings'}
        </span>
        {!isEmpty && (
          <button
            aria-disabled={isBusy}
            aria-label={armed ? 'Confirm clear all MIDI mappings' : 'Clear all MIDI mappings'}
            className="plain-button"
            data-armed={armed ?? undefined}
            onClick={pressClear}
            type="button"
          >
            {armed ? 'Confirm clear' : 'Clear all'}
          </button>
        )}
      </header>
      {isEmpty && <p>No mappings yet. Learn a control to add the first one.</p>}
      <ul>
        {mappings.map((mapping) => {
          const name = describeMappingTarget(mapping);
          // Marks the row and turns its relearn button into a cancel button, in label, title and
          // effect.
          const isRelearning = learnTargets.some((target) => isLearnedAgain(target, mapping));
          return (
            <li data-learning={isRelearning || undefined} key={buildMidiSourceKey(mapping)}>
              <span>{name}</span>
              {isOfOtherInput(mapping, selectedInputId) ? (
                <small title={`${formatMidiRoute(mapping)} of another input. Relearn it to use this one.`}>
                  other input
                </small>
              ) : (
                <small>{formatMidiRoute(mapping)}</small>
              )}
              <button
                aria-disabled={isBusy}
                aria-label={isRelearning ? `Cancel relearning ${name} mapping` : `Relearn ${name} mapping`}
                onClick={() => onRelearn(mapping, isRelearning)}
                title={isRelearning ? `Cancel learning for ${name}` : `Learn a different control for ${name}`}
                type="button"
              >
                <RestoreIcon />
              </button>
              <button
                aria-disabled={isBusy}
                aria-label={`Remove ${name} mapping`}
                data-danger
                onClick={() => remove(mapping)}
                title={`Remove ${name} mapping`}
                type="button"
              >
                <DeleteIcon />
              </button>
            </li>
          );
        })}
      </ul>
    </section>
  );
}
