import { CAMERA_FEEDBACK_EVENT, type CameraFeedback, type ControlKey, isRecord } from '#engine';
import {
  createNewsLimiter,
  type ParameterAutomationConfig,
  type ParameterAutomationMidiMapping,
  type ParameterAutomationOperations,
} from '#shared';
import type { ControlsStore, ControlsStoreSnapshot } from '../state/controlsStore';
import { applyParameterAutomationCommand } from './applyParameterAutomationCommand';
import type { MidiAdapter, MidiAdapterOptions } from './midi/createMidiAdapter';
import { registerMidiRetryHandler } from './midi/midiRetryRegistry';

/** Messages to the main process cost the page's own thread more than they cost anybody else. */
const REPORT_PERIOD_MS = 16;

/** The slot that is on now; 0 for a look that is no preset's, or no slot's. */
function readSelectedPresetSlot({ presets, selectedPresetName }: ControlsStoreSnapshot): number {
  return presets.find(({ name }) => name === selectedPresetName)?.slot ?? 0;
}

/**
 * Joins what plays Tessel from outside to what it plays. Commands are applied as they come; where the controls and the
 * camera stand goes back gathered, the newest values once a frame. Returns how to part them again.
 */
export function connectParameterAutomation({
  operations,
  controlsStore,
  createMidiAdapter,
}: {
  operations: ParameterAutomationOperations;
  controlsStore: ControlsStore;
  createMidiAdapter(options: MidiAdapterOptions): MidiAdapter;
}): () => void {
  /** The settings as they came last, to tell news from the repetitions that every status carries. */
  let configText: string | null = null;
  let storedMappings: readonly ParameterAutomationMidiMapping[] = [];
  /** Learned, and on their way to the main process. */
  let newMappings: readonly ParameterAutomationMidiMapping[] = [];
  let isConnected = true;
  let controlsChanged = true;
  let cameraNews: Partial<CameraFeedback['values']> = {};
  const cameraValues: Record<string, number> = {};

  const midi = createMidiAdapter({
    publishCommand: (command) => applyParameterAutomationCommand(command, controlsStore),
    publishStatus: () => statusReports.note(),
    readControlValue: (key) => cameraValues[key] ?? controlsStore.controlsRef.current[key as ControlKey],
    async publishLearnedMapping(mapping, { remainingLearnTargets }) {
      newMappings = [...newMappings, mapping];
      const mappings = [...storedMappings, ...newMappings];
      const change = { learnTargets: remainingLearnTargets, mappings };
      // A mapping that could not be stored holds until Tessel ends: the status brings it.
      const reply = await operations.configure({ midi: change }).catch(() => null);
      const isLast = mapping === newMappings.at(-1);
      newMappings = newMappings.filter((other) => other !== mapping);
      if (isLast) adoptConfig(reply?.config);
    },
  });

  const statusReports = createNewsLimiter({
    periodMs: REPORT_PERIOD_MS,
    send: () => operations.reportMidiStatus(midi.getStatus()),
  });
  const valueReports = createNewsLimiter({
    periodMs: REPORT_PERIOD_MS,
    send() {
      const snapshot = controlsStore.getSnapshot();
      const values = {
        ...(controlsChanged && {
          ...snapshot.controlsState,
          presetRecall: readSelectedPresetSlot(snapshot),
        }),
        ...cameraNews,
      };
      controlsChanged = false;
      cameraNews = {};
      midi.syncControllerValues(values);
      operations.reportControllerValues(values);
    },
  });

  function adoptConfig(next: ParameterAutomationConfig | null | undefined) {
    const text = JSON.stringify(next);
    if (!isConnected || !next || text === configText) return;
    configText = text;
    storedMappings = next.midi.mappings;
    midi.configure(next);
  }

  function reportControls() {
    controlsChanged = true;
    valueReports.note();
  }

  function reportCamera({ detail }: CustomEvent<CameraFeedback>) {
    if (!isRecord(detail?.values)) return;
    Object.assign(cameraValues, detail.values);
    cameraNews = { ...cameraNews, ...detail.values };
    valueReports.note();
  }

  const listenToCamera = reportCamera as unknown as EventListener;
  window.addEventListener(CAMERA_FEEDBACK_EVENT, listenToCamera);
  const endings = [
    registerMidiRetryHandler(midi.retry),
    controlsStore.subscribe(reportControls),
    operations.subscribeCommands((commands) => {
      for (const command of commands) applyParameterAutomationCommand(command, controlsStore);
    }),
    operations.subscribeStatus((status) => adoptConfig(status.config)),
  ];
  reportControls();
  const start = async () => {
    const config = await operations.getConfig();
    adoptConfig(config);
    // The main process opens nothing before somebody asks for it, as whoever left OSC on does.
    if (isConnected && config.osc.enabled) await operations.configure({});
  };
  start().catch(() => {});

  return () => {
    isConnected = false;
    window.removeEventListener(CAMERA_FEEDBACK_EVENT, listenToCamera);
    for (const end of endings) end();
    statusReports.dispose();
    valueReports.dispose();
    midi.dispose();
  };
}
