import {
  buildMidiSourceKey,
  getPerformerAutomationTargetValueKind,
  normalizeMappingInputId,
  type ParameterAutomationLearnTarget,
  type ParameterAutomationMidiMapping,
} from '#shared';
import type { MidiControlChange } from './midiMessages';

/** After the first axis of a pad is learned, the hand has to rest this long before the second one counts. */
const MIDI_LEARN_MOVEMENT_RESET_MS = 300;

type LearnOutcome =
  | { readonly kind: 'not-learning' }
  /** The message was for learning, and told nothing yet. */
  | { readonly kind: 'waiting' }
  | { readonly kind: 'learned'; readonly mapping: ParameterAutomationMidiMapping };

const WAITING: LearnOutcome = { kind: 'waiting' };
const NOT_LEARNING: LearnOutcome = { kind: 'not-learning' };

/** Whether a mapping listens to the source of a message. */
export function isMappedTo(
  { inputId, channel, controller }: ParameterAutomationMidiMapping,
  message: MidiControlChange,
): boolean {
  return (
    (inputId === null || inputId === normalizeMappingInputId(message)) &&
    channel === message.channel &&
    controller === message.controller
  );
}

/** Finds out which controller somebody means by moving it. */
export function createMidiLearn({ now }: { now(): number }) {
  const lastValues = new Map<string, number>();
  const taken = new Set<string>();
  /** Where each controller stood when the target's turn came. */
  let baseline: { readonly key: string; readonly values: Map<string, number> } | null = null;
  let restingSinceMs: number | null = null;

  function hasMoved(
    message: MidiControlChange,
    { key, excludeMappedKeys = [] }: ParameterAutomationLearnTarget,
    mappings: readonly ParameterAutomationMidiMapping[],
  ): boolean {
    if (restingSinceMs !== null) {
      const isMoving = now() - restingSinceMs < MIDI_LEARN_MOVEMENT_RESET_MS;
      restingSinceMs = isMoving ? now() : null;
      if (isMoving) return false;
      baseline = null;
    }
    if (baseline?.key !== key) baseline = { key, values: new Map(lastValues) };
    const source = buildMidiSourceKey(message);
    const isExcluded = mappings.some(
      (mapping) => excludeMappedKeys.includes(mapping.key) && isMappedTo(mapping, message),
    );
    if (taken.has(source) || isExcluded) return false;
    const before = baseline.values.get(source);
    if (before === undefined) baseline.values.set(source, message.value);
    return before !== undefined && before !== message.value;
  }

  function capture(
    message: MidiControlChange,
    [target, next]: readonly ParameterAutomationLearnTarget[],
    mappings: readonly ParameterAutomationMidiMapping[],
  ): LearnOutcome {
    if (!target) return NOT_LEARNING;
    const byMovement = target.captureMode === 'movement';
    if (byMovement && !hasMoved(message, target, mappings)) return WAITING;
    const mode = getPerformerAutomationTargetValueKind(target.key);
    if (!mode) return NOT_LEARNING;
    if (byMovement) {
      taken.add(buildMidiSourceKey(message));
      if (next?.captureMode === 'movement') restingSinceMs = now();
    }
    const { inputId, channel, controller } = message;
    const { key, colorComponent = 'hue' } = target;
    return {
      kind: 'learned',
      mapping: { inputId, channel, controller, key, mode, ...(mode === 'color' && { colorComponent }) },
    };
  }

  return {
    /** Looks at every message, also while nothing is learned, to know where the controllers stand. */
    receive(
      message: MidiControlChange,
      targets: readonly ParameterAutomationLearnTarget[],
      mappings: readonly ParameterAutomationMidiMapping[],
    ): LearnOutcome {
      const outcome = capture(message, targets, mappings);
      lastValues.set(buildMidiSourceKey(message), message.value);
      return outcome;
    },
    reset(): void {
      taken.clear();
      baseline = null;
      restingSinceMs = null;
    },
  };
}
