import type { Events } from './events';
import type { Port } from './ports';

export interface UtilityOptions {
  /** Names the process in "child-process-gone" and in process lists. */
  readonly serviceName: string;
}

/** A script that runs as a process of its own and ends with this one. It answers through `connectToParent`. */
export interface UtilityProcess
  extends Events<{ spawn: []; message: [data: unknown]; exit: [code: number | null] }> {
  /** Undefined until "spawn". */
  readonly pid: number | undefined;
  /** Its output stream, to be read or drained, and its error stream. */
  readonly stdout: NodeJS.ReadableStream;
  readonly stderr: NodeJS.ReadableStream;
  postMessage(data: unknown, ports?: readonly Port[]): void;
  /** Ends it at once, whatever it is doing. */
  kill(): void;
}

/** A utility's own view of the process that started it. */
export interface ParentConnection
  extends Events<{ message: [event: { readonly data: unknown; readonly ports: readonly Port[] }] }> {
  postMessage(data: unknown): void;
}
