import type { PageSessions, PermissionRule } from '#shell';

const WEB_MIDI_PERMISSIONS: readonly string[] = ['midi', 'midiSysex'];
export const OUTPUT_STAGE_PARTITION = 'tessel-output-stage';

/** Pages may always hear and see devices; controllers only where they are used. Everything else is refused. */
export function createPermissionRule({ allowMidi = false } = {}): PermissionRule {
  return (permission) => permission === 'media' || (allowMidi && WEB_MIDI_PERMISSIONS.includes(permission));
}

export function installDesktopPermissionHandlers(sessions: PageSessions): void {
  const mainWindow = sessions.default;
  const outputStage = sessions.fromPartition(OUTPUT_STAGE_PARTITION);
  if (outputStage !== mainWindow) {
    outputStage.setPermissionRequestRule(createPermissionRule());
    outputStage.setPermissionCheckRule(createPermissionRule());
  }
  mainWindow.setPermissionRequestRule(createPermissionRule({ allowMidi: true }));
  mainWindow.setPermissionCheckRule(createPermissionRule({ allowMidi: true }));
}
