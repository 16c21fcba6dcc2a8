import { isRecord } from '#engine';
import {
  AUTHORITATIVE_RENDER_HOST_RUNTIME_MODE,
  areDirectDisplayConfigsEqual,
  type DirectDisplayConfig,
  type DisplayOutputStatus,
  normalizeDirectDisplayConfig,
  type OutputStatus,
  type ProgramOutputSelection,
  projectProgramOutputConfig,
} from '#shared';

/**
 * Makes a status say what the operator has chosen, at once: the output itself may still be on its way there, and tell
 * of the choice before.
 */
export function projectDesiredProgramOutputStatus(
  status: OutputStatus,
  programOutput: ProgramOutputSelection,
  authorityMode: unknown,
): OutputStatus {
  const { enabledSinks, directDisplay } = projectProgramOutputConfig(programOutput);
  const isOff = programOutput.destination === 'off';
  const selected: Partial<OutputStatus> = {
    programOutputConfigured: !isOff,
    transportOutputConfigured: enabledSinks.length > 0,
    ...(isOff && {
      publishActive: false,
      programOutputActive: false,
      activeSinks: [],
      hasClients: false,
      serverDescriptionHandle: null,
    }),
  };
  // Without a show, an output has no say in what nobody has mentioned.
  const hasShow = authorityMode === AUTHORITATIVE_RENDER_HOST_RUNTIME_MODE;
  const mentioned = Object.entries(selected).filter(([field]) => hasShow || Object.hasOwn(status, field));
  const hasSinks = !isOff || Object.hasOwn(status, 'enabledSinks') || isRecord(status.directDisplay);
  const display = projectDirectDisplay(status.directDisplay, directDisplay);
  return {
    ...status,
    programOutput: { ...programOutput },
    ...(hasSinks && { enabledSinks }),
    ...Object.fromEntries(mentioned),
    ...(display && { directDisplay: display }),
  };
}

function projectDirectDisplay(
  reported: OutputStatus['directDisplay'],
  config: DirectDisplayConfig,
): DisplayOutputStatus | null {
  if (!reported && !config.enabled && config.displayId === null) return null;
  // A status that has only the settings doesn't say how the display fares.
  const isAboutIt =
    isRecord(reported) &&
    'config' in reported &&
    areDirectDisplayConfigsEqual(normalizeDirectDisplayConfig(reported.config), config);
  const phase = config.enabled ? 'awaiting-bootstrap' : 'disabled';
  return isAboutIt ? { ...(reported as DisplayOutputStatus), config } : { config, phase, error: null };
}
