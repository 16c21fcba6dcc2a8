import { createSupersededOutputConfigError, type OutputConfig } from '#shared';
import { createSerialWorkQueue } from '../../../life/serialWorkQueue';
import type { SurfaceRequest, SurfaceResult } from '../surfaces/nativeSurfaceTopology';
import type { RunUnsafeOutputWork } from './helperUpdateWorkSafety';

type MakeSurface<Result> = (width: number, height: number, request: SurfaceRequest) => Promise<Result>;

interface NativeOrchestrationOptions {
  getConfig(): Readonly<OutputConfig>;
  isShuttingDown(): boolean;
  runUnsafeOutputWork: RunUnsafeOutputWork;
  setNativeOutputError(error: string | null): void;
  /** Brings the stage's surface in line with the configuration. */
  runNativeOutputStateSync(request: SurfaceRequest): Promise<void>;
}

/** The only way to the stage's surface: one change after the other, each for the configuration that asked for it. */
interface NativeOrchestration {
  syncNativeOutputState(request?: Partial<SurfaceRequest>): Promise<void>;
  /** A change was asked for, and none has been made to the end since: the stage may be missing. */
  isNativeOutputStateOwed(): boolean;
  waitForNativeOutputStateSyncToSettle(): Promise<void>;
  /** Makes a surface fail when it is overtaken or can't be had, and leaves the reason for the status. */
  demandSurface(makeSurface: MakeSurface<SurfaceResult>): MakeSurface<void>;
}

export function createNativeOrchestrationRuntime({
  getConfig,
  isShuttingDown,
  runUnsafeOutputWork,
  setNativeOutputError,
  runNativeOutputStateSync,
}: NativeOrchestrationOptions): NativeOrchestration {
  const queue = createSerialWorkQueue();
  let owed = false;

  return {
    async syncNativeOutputState({ isCurrent = () => true } = {}) {
      if (isShuttingDown()) return;
      owed = true;
      const config = getConfig();
      const request = { isCurrent: () => !isShuttingDown() && getConfig() === config && isCurrent() };
      await queue.enqueue(async () => {
        if (!request.isCurrent()) return;
        await runUnsafeOutputWork(() => runNativeOutputStateSync(request), request);
        if (request.isCurrent()) owed = false;
      });
    },
    isNativeOutputStateOwed: () => owed,
    waitForNativeOutputStateSyncToSettle: () => queue.enqueue(() => {}),
    demandSurface: (makeSurface) => async (width, height, request) => {
      const result = await makeSurface(width, height, request);
      if ('superseded' in result || !request.isCurrent()) throw createSupersededOutputConfigError();
      setNativeOutputError(result.error);
      if (result.error) throw new Error(result.error);
    },
  };
}
