import type { ControlValues } from '#engine';
import { readLiveInputSettings } from '#shared';
import { type LiveInputChoice, resolveLiveInputStartSelection } from '../bootstrap/liveInputIntent';
import type { AuthoritativeCommandBus } from '../commands/authoritativeCommandBus';
import type { LiveInputActions } from './performerAudio';

/** Starts and stops the show's live input on the stage. */
export function createAuthoritativeLiveInputActions({
  bus,
  readAudio,
  readControls,
  clearCameraIntent,
  setDesiredLiveInputActive,
}: {
  readonly bus: AuthoritativeCommandBus;
  readonly readAudio: () => LiveInputChoice;
  readonly readControls: () => Readonly<ControlValues>;
  readonly clearCameraIntent: () => void;
  readonly setDesiredLiveInputActive: (active: boolean) => void;
}): LiveInputActions {
  return {
    async startLiveInput(options = {}) {
      const requestedLiveInputSelection = resolveLiveInputStartSelection({
        ...options,
        audioState: readAudio(),
      });
      if (!bus.canAcceptOutputAuthoritativeCommand()) return null;
      // The show is to begin with the controls as they are now.
      bus.flushFrameCoherentAuthoritativeCommandsNow();
      const request = bus.sendImmediateAuthoritativeCommand('liveInputToggle', 'live-input:start', {
        desiredActive: true,
        requestedLiveInputSelection,
        liveInputSettings: readLiveInputSettings(readControls()),
      });
      if (request) setDesiredLiveInputActive(true);
      return request;
    },
    async stopLiveInput() {
      setDesiredLiveInputActive(false);
      clearCameraIntent();
      return bus.sendImmediateAuthoritativeCommand('liveInputToggle', 'live-input:stop', {
        desiredActive: false,
      });
    },
  };
}
