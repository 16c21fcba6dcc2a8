/*
 * Joins three runtimes into the path that a configuration change takes. The queue receives a
 * configuration and hands it to the application step, which works on the display, the native
 * surfaces and the program, while the report is told of acceptance and settling. Orchestration and
 * surfaces need each other: the former runs its sync through the surfaces, and the surfaces call
 * back for syncs and wrap their window creation in its demand function. That circle is closed by a
 * lookup at call time, so orchestration has to be built first and must not sync while it is being
 * built.
 */
import type { OutputNativeRuntime } from './assembleOutputNativeRuntime';
import type { Program } from './assembleProgram';
import type { Report } from './assembleReport';
import { createConfigurationApplication } from './life/configurationApplication';
import type { RunUnsafeOutputWork } from './life/helperUpdateWorkSafety';
import { createNativeOrchestrationRuntime } from './life/nativeOrchestration';
import type { OutputBackendRuntime } from './life/outputBackend';
import { createOutputConfigRuntime } from './life/outputConfigQueue';
import type { OutputShutdownGate } from './life/outputShutdown';
import type { OutputFacts } from './outputFacts';
import { armProfileHandoffGate } from './program/profileHandoffGate';
import type { OutputRuntimeAuthority } from './report/runtimeAuthority';
import { createNativeSurfaceSyncRuntime } from './surfaces/nativeSurfaceSync';

interface ConfigurationOptions {
  readonly facts: OutputFacts;
  readonly backend: OutputBackendRuntime;
  readonly authority: OutputRuntimeAuthority;
  readonly program: Program;
  readonly native: OutputNativeRuntime;
  readonly report: Report;
  readonly shutdown: OutputShutdownGate;
  syncOsrWindowFrameRate(): void;
  readonly runUnsafeOutputWork: RunUnsafeOutputWork;
  readonly debugLog: (...values: readonly unknown[]) => void;
}

/** How a configuration gets there: one after the other, and of each only what it changes. */
export function assembleConfiguration(options: ConfigurationOptions) {
  const { facts, backend, authority, program, native, report, runUnsafeOutputWork } = options;
  const { display } = program;
  const { emitStatusChange } = report;

  const orchestration = createNativeOrchestrationRuntime({
    ...facts,
    isShuttingDown: options.shutdown.isShuttingDown,
    runUnsafeOutputWork,
    // The constant `surfaces` is declared below, so it may be read only once a sync runs. Handing
    // over `surfaces.runNativeOutputStateSync` itself would throw a ReferenceError at this point.
    runNativeOutputStateSync: (request) => surfaces.runNativeOutputStateSync(request),
  });
  const { syncNativeOutputState, demandSurface } = orchestration;
  const surfaces = createNativeSurfaceSyncRuntime({
    ...facts,
    backendAdapter: backend.adapter,
    isNativeOutputSinkEnabled: backend.isNativeOutputSinkEnabled,
    // Asked again on each call; a boolean taken here would keep the answer from the time of
    // assembly.
    isBackendSupported: () => authority.getBackendStatus().supported,
    shouldUseAuthoritativeRenderHost: authority.shouldUseAuthoritativeRenderHost,
    createOrUpdateNativeOutputStageWindow: demandSurface(native.createOrUpdateNativeOutputStageWindow),
    createOrUpdateAuthoritativeRenderHostWindow: demandSurface(
      native.createOrUpdateAuthoritativeRenderHostWindow,
    ),
    isStageLost: native.isStageLost,
    surfaces: native,
    recovery: native,
    syncNativeOutputState,
    emitStatusChange,
  });
  // `getConfig` is passed as a function and asked later, whereas `initialConfig` is read once,
  // during assembly. In the application's options `...native` stands first, so that the keys named
  // after it win over native members of the same name.
  const queue = createOutputConfigRuntime({
    getConfig: facts.getConfig,
    // The facts are written before the surfaces are told, so that code run by the notice can
    // already read the new configuration there. If the write throws, the surfaces hear nothing.
    setConfig(next) {
      facts.setConfig(next);
      surfaces.noteConfiguration(next);
    },
    syncNativePublication: program.syncNativePublication,
    retireObsoleteDirectDisplay: display.retireObsoleteSelection,
    applyConfiguration: createConfigurationApplication({
      ...native,
      initialConfig: facts.getConfig(),
      outputSinkNative: backend.outputBackend,
      // A newer configuration may arrive during either await, hence the two checks. A request that
      // goes stale during the first await never hands its selection to the display. One that goes
      // stale during `syncConfig` has handed it over already, and merely skips the delivery sync.
      async configureDirectDisplay(selection, { isCurrent }) {
        await display.setSourceBootstrapped(facts.nativeSinkState.bootstrapped);
        if (!isCurrent()) return;
        await display.syncConfig(selection);
        if (isCurrent()) program.syncDelivery();
      },
      syncNativeOutputState,
      // A lost stage counts as owed state too: with nothing owed by orchestration but the stage
      // lost, the answer is true, so a configuration that changes nothing else can still find work
      // to do.
      isNativeOutputStateOwed: () => orchestration.isNativeOutputStateOwed() || native.isStageLost(),
      waitForNativePublication: program.waitForNativePublication,
      syncProgramPresentationDemand: native.presentationDemand.sync,
      syncOsrWindowFrameRate: options.syncOsrWindowFrameRate,
      isNativeOutputSinkEnabled: backend.isNativeOutputSinkEnabled,
      shouldUseAuthoritativeRenderHost: authority.shouldUseAuthoritativeRenderHost,
      // Binds the shared sink state here, so that the application step has to supply only a
      // reason.
      armProfileHandoffGate: (reason) => armProfileHandoffGate(facts.nativeSinkState, reason),
      debugLog: options.debugLog,
    }),
    runUnsafeOutputWork,
    // The queue wants the status back from this call, so it is published first and read
    // afterwards.
    emitStatusChange() {
      emitStatusChange();
      return report.getStatus();
    },
    onConfigurationAccepted: report.beginConfigApply,
    onConfigurationSettled: report.endConfigApply,
  });

  return {
    ...queue,
    syncNativeOutputState,
    waitForNativeOutputStateSyncToSettle: orchestration.waitForNativeOutputStateSyncToSettle,
    recreateNativeOutputStageWindow: surfaces.recreateNativeOutputStageWindow,
    recreateNativeOutputSurface: surfaces.recreateNativeOutputSurface,
  };
}
