import type { ControlValues } from '#engine';

/** The developer's diagnostics as they are switched now. */
export interface AuditSettings {
  enabled: boolean;
  freezeModeSlots: boolean;
  forceWebGLFallbackTest: boolean;
  suppressPlaybackTelemetry: boolean;
  injectTestTone: boolean;
  testToneHz: ControlValues['testToneHz'] | undefined;
  testToneSignal: ControlValues['testToneSignal'] | undefined;
  testToneAmplitude: ControlValues['testToneAmplitude'] | undefined;
  logEveryFrames: ControlValues['logEveryFrames'] | undefined;
}

export function readAuditSettings(controls: Partial<ControlValues>): AuditSettings {
  return {
    enabled: controls.auditEnabled === true,
    freezeModeSlots: controls.freezeModeSlots === true,
    forceWebGLFallbackTest: controls.forceWebGLFallbackTest === true,
    suppressPlaybackTelemetry: controls.suppressPlaybackTelemetry === true,
    injectTestTone: controls.injectTestTone === true,
    testToneHz: controls.testToneHz,
    testToneSignal: controls.testToneSignal,
    testToneAmplitude: controls.testToneAmplitude,
    logEveryFrames: controls.logEveryFrames,
  };
}
