import type { Events } from './events';

export interface Clipboard {
  /** Settles when the text is on the system's clipboard. */
  writeText(text: string): Promise<void>;
}

/** The computer's sleep. "suspend" comes before it, "resume" after. */
export type PowerMonitor = Events<{ suspend: []; resume: [] }>;

/** Keeps the screens awake while at least one blocker is started. */
export interface PowerSaveBlocker {
  /** Gives an id; 0 is one. */
  start(type: 'prevent-display-sleep'): number;
  stop(id: number): void;
  isStarted(id: number): boolean;
}

/** Records what the browser's processes do, as a Perfetto trace. */
export interface ContentTracing {
  /** Settles when it records. */
  start(options: {
    readonly recordingMode: 'record-until-full';
    readonly bufferSizeKb: number;
    readonly categories: readonly string[];
  }): Promise<void>;
  /** Settles when the file is complete. */
  stop(path: string): Promise<void>;
}
