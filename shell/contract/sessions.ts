/** Judges whether pages may use a capability: "media", "midi", "midiSysex", "notifications", "geolocation" and so on. */
export type PermissionRule = (permission: string) => boolean;

/** Pages that share storage and permissions. */
export interface PageSession {
  /** Asked when a page requests a capability. Nothing is ever asked of people. */
  setPermissionRequestRule(rule: PermissionRule): void;
  /** Asked when a page looks whether it has a capability, such as for device labels. */
  setPermissionCheckRule(rule: PermissionRule): void;
}

export interface PageSessions {
  readonly default: PageSession;
  /** The same object for the same name. */
  fromPartition(name: string): PageSession;
}
