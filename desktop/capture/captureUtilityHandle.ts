import type { CaptureFailure, CaptureProgress } from '#shared';
import type { Port } from '#shell';

/** A utility as the capture service sees it: a process of its own here, or one that another process holds. */
export interface CaptureUtilityHandle {
  readonly pid: number | undefined;
  postMessage(message: unknown, ports?: readonly Port[]): void;
  kill(): unknown;
  on(name: 'message', listener: (message: unknown) => void): unknown;
  on(name: 'exit', listener: () => void): unknown;
  off(name: 'message', listener: (message: unknown) => void): unknown;
  off(name: 'exit', listener: () => void): unknown;
}

/** What a utility says. Nobody has checked more than its version. */
export type FromCaptureUtility = { readonly version: 1; readonly leaseId?: string | null } & (
  | { readonly type: 'ready' }
  | { readonly type: 'event'; readonly event: Partial<CaptureProgress> }
  | { readonly type: 'response'; readonly requestId: number; readonly ok: true; readonly value: unknown }
  | {
      readonly type: 'response';
      readonly requestId: number;
      readonly ok: false;
      readonly error: CaptureFailure;
    }
);
