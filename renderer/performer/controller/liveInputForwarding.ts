import type { LiveInputAnalysisSettings, RequestedLiveSelection } from '#shared';
import type { AuthoritativeCommandBus } from '../commands/authoritativeCommandBus';

/** Sends the stage another input device, or another way to hear it, when the operator has chosen one. */
export interface LiveInputForwarding {
  followSelection(selection: RequestedLiveSelection): void;
  followAnalysis(settings: LiveInputAnalysisSettings): void;
}

export function createLiveInputForwarding(bus: AuthoritativeCommandBus): LiveInputForwarding {
  let lastDevice: string | null = null;
  let lastAnalysis: string | null = null;
  return {
    followSelection(requestedLiveInputSelection) {
      const { analysisClass, acousticIntent, ...source } = requestedLiveInputSelection;
      const device = JSON.stringify(source);
      const isNews = lastDevice !== null && lastDevice !== device;
      lastDevice = device;
      // An application or the system starts anew, by the operator's word.
      if (!isNews || 'type' in source) return;
      bus.queueAuthoritativeCommand('device', 'live-input:set-device', { requestedLiveInputSelection });
    },
    followAnalysis(liveInputAnalysisSettings) {
      const analysis = JSON.stringify(liveInputAnalysisSettings);
      const isNews = lastAnalysis !== null && lastAnalysis !== analysis;
      lastAnalysis = analysis;
      if (!isNews) return;
      bus.queueAuthoritativeCommand('analysisSettings', 'live-input:update-analysis-settings', {
        liveInputAnalysisSettings,
      });
    },
  };
}
