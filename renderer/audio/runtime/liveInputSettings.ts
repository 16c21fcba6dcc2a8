import {
  type LiveInputAcousticIntent,
  type LiveInputAnalysisClass,
  type LiveInputDeviceKind,
  normalizeLiveInputAcousticIntent,
  normalizeLiveInputAnalysisClass,
} from '#engine';
import { dispatchControlsCommand } from '../../state/controlsEvents';
import { writeStoredAnalysisOverrides } from '../../state/storedSettings';
import { removeDeviceKindOverride, writeDeviceKindOverride } from '../deviceKinds';
import type { AudioRuntimeCore } from './audioRuntimeCore';
import { type AudioRuntimeState, describeSelectedDevice } from './audioRuntimeState';

/** How live inputs are classed and tuned, for all of them and for single devices. */
export function createLiveInputSettings(core: AudioRuntimeCore) {
  const { session } = core;

  function apply(change: Partial<AudioRuntimeState>): void {
    core.update(change);
    const { liveInputAnalysisClass, liveInputAcousticIntent, analysisOverrides } = core.read();
    session.setLiveInputAnalysisSettings({
      analysisClass: liveInputAnalysisClass,
      acousticIntent: liveInputAcousticIntent,
      overrides: analysisOverrides,
    });
    core.applyUiState(session.getStatus().isLiveInputActive ? 'active' : 'idle');
    core.refresh();
  }

  /** The controls store keeps both settings: written past it, they would be undone by its next write. */
  function setControl(key: 'liveInputAnalysisClass' | 'liveInputAcousticIntent', value: string): void {
    dispatchControlsCommand({ key, value, persistMode: 'immediate' });
  }

  const reviseDeviceKinds = () => core.update({ deviceKindRevision: core.read().deviceKindRevision + 1 });

  return {
    setSelectedLiveInputAnalysisClass(given: LiveInputAnalysisClass): void {
      const { selectedLiveDeviceId } = describeSelectedDevice(core.read());
      if (!selectedLiveDeviceId) return;
      const analysisClass = normalizeLiveInputAnalysisClass(given);
      const { [selectedLiveDeviceId]: _replaced, ...others } = core.read().analysisOverrides;
      const analysisOverrides =
        analysisClass === 'auto' ? others : { ...others, [selectedLiveDeviceId]: analysisClass };
      writeStoredAnalysisOverrides(core.storage, analysisOverrides);
      apply({ analysisOverrides });
    },
    /** One choice for every input: what was chosen for single devices is forgotten. */
    setLiveInputAnalysisClass(given: LiveInputAnalysisClass): void {
      const liveInputAnalysisClass = normalizeLiveInputAnalysisClass(given);
      writeStoredAnalysisOverrides(core.storage, {});
      apply({ liveInputAnalysisClass, analysisOverrides: {} });
      setControl('liveInputAnalysisClass', liveInputAnalysisClass);
    },
    setLiveInputAcousticIntent(given: LiveInputAcousticIntent): void {
      const liveInputAcousticIntent = normalizeLiveInputAcousticIntent(given);
      apply({ liveInputAcousticIntent });
      setControl('liveInputAcousticIntent', liveInputAcousticIntent);
    },
    saveDeviceKindOverride(deviceId: string, kind: LiveInputDeviceKind): void {
      writeDeviceKindOverride(deviceId, kind);
      reviseDeviceKinds();
    },
    clearDeviceKindOverride(deviceId: string): void {
      removeDeviceKindOverride(deviceId);
      reviseDeviceKinds();
    },
  };
}
