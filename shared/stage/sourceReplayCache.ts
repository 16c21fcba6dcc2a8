import { isRecord } from '#engine';
import type { ReportedAuthoritativeStatus } from './canonicalAuthoritativeStatus';
import {
  type AuthoritativeCommandType,
  CAMERA_APPLY_STATE_COMMAND,
  type OutputAuthoritativeCommand,
} from './commands';
import { isNativeSelection } from './liveSelection';
import type { PortMessage } from './portProtocol';
import type { OutputAuthoritativeBootstrap } from './stageMessages';

type BootstrapMessage = PortMessage<OutputAuthoritativeBootstrap>;
export type CommandMessage = PortMessage<OutputAuthoritativeCommand>;

/**
 * What a receiver that comes late must be told to stand where the show stands: the last bootstrap, then of each
 * intent the newest command since. Whatever is handed out is a copy.
 */
export interface OutputSourceReplayCache {
  /** Looks at every message of the source, and keeps what matters. */
  cacheSourceMessage(message: unknown): void;
  clearCachedMessages(): void;
  /**
   * Looks at what the stage says of its live input. A start that has failed is no part of the show any more, and
   * another program's sound is captured for one press alone.
   */
  followStage(status: Pick<ReportedAuthoritativeStatus, 'canonicalLive'> | null): void;
  getCachedBootstrapMessage(): BootstrapMessage | null;
  /** Oldest change first. */
  getCachedCommandMessages(): CommandMessage[];
  getRecoverySnapshot(): ReplaySnapshot;
  getDebugState(): {
    revision: number;
    cachedBootstrapMessage: BootstrapMessage | null;
    cachedCommandMessages: CommandMessage[];
  };
}

export interface ReplaySnapshot {
  /** Rises with every change of the cache. */
  readonly revision: number;
  readonly bootstrap: BootstrapMessage | null;
  readonly commands: CommandMessage[];
}

const INTENT_KEYS: Readonly<Record<AuthoritativeCommandType, string>> = Object.freeze({
  'controls:sync': 'controls',
  'controls:structural-sync': 'controls',
  'controls:live-sync': 'controls',
  'camera:apply-state': 'camera',
  'output-config:sync': 'outputConfig',
  'live-input:start': 'liveInputToggle',
  'live-input:stop': 'liveInputStop',
  'live-input:set-device': 'device',
  'live-input:update-analysis-settings': 'analysisSettings',
  'live-input:update-settings': 'liveInputSettings',
});

/** Intents whose commands carry changes only, and the field that holds them. */
const PATCH_FIELDS: Readonly<Record<string, string>> = Object.freeze({
  controls: 'controls',
  outputConfig: 'config',
  analysisSettings: 'liveInputAnalysisSettings',
  liveInputSettings: 'liveInputSettings',
});

type Loose = Record<string, unknown>;
interface LooseCommandMessage {
  type: string;
  payload: { commandType: string; requestId?: number | null; payload?: Loose | null };
}

const readFields = (value: unknown): Loose => (isRecord(value) ? value : {});

/** Lays the newer command's changes over what the older one had gathered. */
function mergeCommands(previous: LooseCommandMessage, next: LooseCommandMessage, patchField: string) {
  const before = readFields(previous.payload.payload);
  const after = readFields(next.payload.payload);
  next.payload.payload = {
    ...before,
    ...after,
    [patchField]: { ...readFields(before[patchField]), ...readFields(after[patchField]) },
  };
}

export function createOutputSourceReplayCache({
  bootstrapMessageType,
  commandMessageType,
}: {
  bootstrapMessageType: string;
  commandMessageType: string;
}): OutputSourceReplayCache {
  let bootstrap: BootstrapMessage | null = null;
  let revision = 0;
  const intents = new Map<string, LooseCommandMessage>();

  function cacheCommand(message: unknown): boolean {
    const { payload } = message as { payload?: Partial<LooseCommandMessage['payload']> | null };
    const commandType = String(payload?.commandType);
    if (!Object.hasOwn(INTENT_KEYS, commandType)) return false;
    if (commandType === CAMERA_APPLY_STATE_COMMAND && payload?.payload?.transient === true) return false;
    const key = INTENT_KEYS[commandType as AuthoritativeCommandType];
    const next = structuredClone(message) as LooseCommandMessage;
    const previous = intents.get(key);
    const patchField = PATCH_FIELDS[key];
    if (previous && patchField) {
      mergeCommands(previous, next, patchField);
      // A change that needs a rebuild still needs it after a live one came on top.
      if (key === 'controls' && previous.payload.commandType !== 'controls:live-sync') {
        next.payload.commandType = previous.payload.commandType;
      }
    }
    if (commandType === 'live-input:stop') intents.delete(INTENT_KEYS['live-input:start']);
    intents.delete(key);
    intents.set(key, next);
    return true;
  }

  const getCachedBootstrapMessage = () => structuredClone(bootstrap);
  const getCachedCommandMessages = () =>
    structuredClone([...intents.values()]) as unknown as CommandMessage[];

  return {
    cacheSourceMessage(message) {
      if (!isRecord(message)) return;
      if (message.type === bootstrapMessageType) {
        bootstrap = structuredClone(message) as unknown as BootstrapMessage;
        intents.clear();
      } else if (message.type !== commandMessageType || !cacheCommand(message)) return;
      revision++;
    },
    followStage(status) {
      const key = INTENT_KEYS['live-input:start'];
      const { phase, requestId, requestedSelection = null } = status?.canonicalLive ?? {};
      const isOver = phase === 'error' || isNativeSelection(requestedSelection);
      if (isOver && requestId && requestId === intents.get(key)?.payload.requestId) intents.delete(key);
    },
    clearCachedMessages() {
      bootstrap = null;
      intents.clear();
      revision++;
    },
    getCachedBootstrapMessage,
    getCachedCommandMessages,
    getRecoverySnapshot: () => ({
      revision,
      bootstrap: getCachedBootstrapMessage(),
      commands: getCachedCommandMessages(),
    }),
    getDebugState: () => ({
      revision,
      cachedBootstrapMessage: getCachedBootstrapMessage(),
      cachedCommandMessages: getCachedCommandMessages(),
    }),
  };
}
