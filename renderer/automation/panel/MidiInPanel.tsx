/*
 * Draws the MIDI input channel: its ports, its modes, the choice of a target to learn and the
 * mappings already made. Settings are read from the config and changed by partial updates, while
 * the chosen target is kept by the parent and the color component here. A learn is armed by
 * writing learn targets into the config; as long as there are any, the first one decides what the
 * controls show, and the choices made here wait behind it.
 */
import { memo, useRef, useState } from 'react';
import { type MidiColorComponent, PARAMETER_AUTOMATION_MIDI_COLOR_COMPONENTS } from '#engine';
import {
  getPerformerAutomationTargetValueKind,
  MIDI_LEARN_TARGET_DEFINITIONS,
  type MidiPortInfo,
  type MidiTakeoverMode,
  type ParameterAutomationMidiConfig,
} from '#shared';
import { createLearnTargets } from '../midi/createLearnTargets';
import { retryMidiInputs } from '../midi/midiRetryRegistry';
import { ControlIoCard, ControlIoError, ControlIoSelect } from './ControlIoCard';
import type { ControlIoView, MidiRecovery } from './controlIoStatus';
import { LearnTargetPicker } from './LearnTargetPicker';
import './midiMappings.css';
import { MidiMappings } from './MidiMappings';
import {
  describeArmedLearn,
  MIDI_COLOR_COMPONENT_LABELS,
  readLearnKey,
  readMappingComponent,
} from './midiMappingTexts';

/**
 * The first option stands for no port, and a null selection is shown as it. A port without a name
 * is listed by its id.
 */
const listPortOptions = (none: string, ports: readonly MidiPortInfo[]) => [
  { value: '', name: none },
  ...ports.map(({ id, name }) => ({ value: id, name: name || id })),
];

/** Which device plays, what each of its controllers drives, and how it learns that. */
export const MidiInPanel = memo(function MidiInPanel({
  midi,
  view,
  inputs,
  outputs,
  recovery,
  errors,
  isBusy,
  learnKey: chosenKey,
  onLearnKeyChange,
  updateMidi,
}: {
  /**
   * Compared by identity, as the panel is memoized, so changes must come as a new object.
   */
  midi: ParameterAutomationMidiConfig;
  view: ControlIoView;
  inputs: readonly MidiPortInfo[];
  outputs: readonly MidiPortInfo[];
  /**
   * While this is set, its message and the retry button take the place of the input error, which
   * moves into their tooltip. Output errors are shown either way.
   */
  recovery: MidiRecovery | null;
  errors: { readonly input: string | null; readonly output: string | null };
  isBusy: boolean;
  /**
   * What the user chose, named chosenKey here because an armed target may overrule it below.
   */
  learnKey: string;
  onLearnKeyChange: (key: string) => void;
  updateMidi: (change: Partial<ParameterAutomationMidiConfig>) => void;
}) {
  // The list opens against the whole row, so it gets the row's width and not just the trigger's.
  const targetRowRef = useRef<HTMLDivElement>(null);
  // Kept apart from the config, as it matters just for the next learn. It is lost when the panel
  // unmounts.
  const [chosenComponent, setChosenComponent] = useState<MidiColorComponent>('hue');
  const { learnTargets, mappings } = midi;
  // Undefined when the list is empty, and that is the test for "not armed" used throughout: it
  // unlocks the target and component choices and makes the button say Learn.
  const [nextTarget] = learnTargets;
  // A learn outlives this panel, which then names what learns and not what would be chosen next.
  const learnKey = nextTarget ? readLearnKey(nextTarget) : chosenKey;
  // The armed target's component wins; one without a component falls back to the choice made here.
  const colorComponent = nextTarget?.colorComponent ?? chosenComponent;
  // Decides whether the component select is shown at all, from the armed target if there is one,
  // otherwise from the chosen one.
  const isColor = getPerformerAutomationTargetValueKind(learnKey) === 'color';

  return (
    <ControlIoCard
      enable={{
        label: 'MIDI control input',
        isOn: midi.enabled,
        isBusy,
        // Sends the opposite of the value last drawn. The switch moves when the new config comes
        // back.
        onPress: () => updateMidi({ enabled: !midi.enabled }),
      }}
      name="MIDI In"
      view={view}
    >
      <ControlIoSelect
        isBusy={isBusy}
        label="MIDI input"
        name="Input"
        onChange={(selectedInputId) => updateMidi({ selectedInputId })}
        options={listPortOptions('Select input', inputs)}
        value={midi.selectedInputId ?? ''}
      />
      <ControlIoSelect
        help="Send Tessel's mapped values to the controller. Select No Output to stop."
        isBusy={isBusy}
        label="MIDI controller output"
        name="Controller output"
        onChange={(selectedOutputId) => updateMidi({ selectedOutputId })}
        options={listPortOptions('No output', outputs)}
        value={midi.selectedOutputId ?? ''}
      />
      <ControlIoSelect
        help="When a knob or fader doesn't match Tessel: Immediate jumps to its position on the first move. Pickup waits until it reaches Tessel's value."
        isBusy={isBusy}
        label="MIDI takeover mode"
        name="Takeover"
        onChange={(mode) => updateMidi({ takeoverMode: mode as MidiTakeoverMode })}
        options={[
          { value: 'jump', name: 'Immediate' },
          { value: 'pickup', name: 'Pickup' },
        ]}
        value={midi.takeoverMode}
      />
      <ControlIoSelect
        help="Recall Presets: a Program Change recalls the preset in the matching slot (program 1 is slot 1; controllers that count from 0 send it as program 0). Set slots under Presets, Manage. Ignore suits controllers that send Program Change from their own bank buttons."
        isBusy={isBusy}
        label="MIDI Program Change"
        name="Program Change"
        onChange={(choice) => updateMidi({ presetProgramChange: choice === 'presets' })}
        options={[
          { value: 'ignore', name: 'Ignore' },
          { value: 'presets', name: 'Recall Presets' },
        ]}
        value={midi.presetProgramChange ? 'presets' : 'ignore'}
      />
      <div className="control-io-row" ref={targetRowRef}>
        <span className="control-io-name">Target</span>
        <LearnTargetPicker
          anchorRef={targetRowRef}
          definitions={MIDI_LEARN_TARGET_DEFINITIONS}
          disabled={nextTarget !== undefined}
          onChange={(key) => {
            // Picking a target doesn't arm anything; the Learn button does that with the key and
            // component then shown, and pressing it while armed empties the list and so cancels.
            onLearnKeyChange(key);
            // The component belonged to the target before. Without this reset a second color would
            // start out with whatever was last picked for the first.
            setChosenComponent('hue');
          }}
          value={learnKey}
        />
        <button
          aria-disabled={isBusy}
          aria-pressed={nextTarget !== undefined}
          className="control-io-learn text-button"
          onClick={() =>
            updateMidi({ learnTargets: nextTarget ? [] : createLearnTargets(learnKey, colorComponent) })
          }
          type="button"
        >
          {nextTarget ? 'Armed' : 'Learn'}
        </button>
      </div>
      {isColor && (
        <ControlIoSelect
          disabled={nextTarget !== undefined}
          label="Color mapping component"
          name="Color mapping"
          onChange={(component) => setChosenComponent(component as MidiColorComponent)}
          options={PARAMETER_AUTOMATION_MIDI_COLOR_COMPONENTS.map((value) => ({
            value,
            name: MIDI_COLOR_COMPONENT_LABELS[value],
          }))}
          value={colorComponent}
        />
      )}
      <p
        aria-live="polite"
        className="control-io-guidance"
        data-armed={nextTarget !== undefined || undefined}
      >
        {nextTarget ? describeArmedLearn(nextTarget) : 'Choose a target, press Learn, then move a control.'}
      </p>
      <MidiMappings
        isBusy={isBusy}
        learnTargets={learnTargets}
        mappings={mappings}
        selectedInputId={midi.selectedInputId}
        onRelearn={(mapping, isCancel) => {
          // A relearn keeps the component the mapping already drives, so a controller mapped to
          // one part of a color is replaced by one for the same part.
          const component = readMappingComponent(mapping);
          // The mapping's target becomes the chosen one, so the picker still shows it after the
          // learn has ended or been cancelled.
          onLearnKeyChange(mapping.key);
          // Mappings that yield no component leave the earlier choice alone.
          if (component) setChosenComponent(component);
          // The list is replaced as a whole, so starting a relearn drops any other learn that was
          // armed, and a cancel ends all of them.
          updateMidi({ learnTargets: isCancel ? [] : createLearnTargets(mapping.key, component) });
        }}
        updateMidi={updateMidi}
      />
      {recovery && (
        <div className="control-io-recovery" role="status" title={errors.input ?? undefined}>
          {recovery.message}
          <button
            aria-disabled={isBusy}
            aria-label={recovery.actionLabel}
            className="text-button"
            onClick={retryMidiInputs}
            type="button"
          >
            Retry
          </button>
        </div>
      )}
      {!recovery && <ControlIoError name="MIDI" text={errors.input} />}
      <ControlIoError name="MIDI controller output" text={errors.output} />
    </ControlIoCard>
  );
});
