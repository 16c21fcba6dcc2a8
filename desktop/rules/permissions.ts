/*
 * Decides by name which permissions the pages of the main window and of the output stage get. Each
 * session has equal rules for requests and for checks, and only the main window's let MIDI
 * through.
 */
import type { PageSessions, PermissionRule } from '#shell';

const WEB_MIDI_PERMISSIONS: readonly string[] = ['midi', 'midiSysex'];
export const OUTPUT_STAGE_PARTITION = 'tessel-output-stage';

const ALWAYS: readonly string[] = ['media', 'screen-wake-lock'];

/** Pages may always hear and see devices, and keep their screen awake; controllers only where they are used. */
function createPermissionRule({ allowMidi = false } = {}): PermissionRule {
  return (permission) =>
    ALWAYS.includes(permission) || (allowMidi && WEB_MIDI_PERMISSIONS.includes(permission));
}

export function installDesktopPermissionHandlers(sessions: PageSessions): void {
  const mainWindow = sessions.default;
  const outputStage = sessions.fromPartition(OUTPUT_STAGE_PARTITION);
  // When both share one session, the stage's narrower rules are not set on it at all.
  if (outputStage !== mainWindow) {
    outputStage.setPermissionRequestRule(createPermissionRule());
    outputStage.setPermissionCheckRule(createPermissionRule());
  }
  mainWindow.setPermissionRequestRule(createPermissionRule({ allowMidi: true }));
  mainWindow.setPermissionCheckRule(createPermissionRule({ allowMidi: true }));
}
