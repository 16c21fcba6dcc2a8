import { createEventRate } from '#engine';
import { OUTPUT_AUTHORITATIVE_TELEMETRY_MESSAGE_TYPE, type StageTelemetryReport } from '#shared';
import { type AuditNotice, DISABLED_AUDIT_NOTICE } from '../visualizer/diagnostics/auditSnapshot';
import type { PerformanceHudSnapshot } from '../visualizer/loop/performanceHudSnapshot';

/** Keeps the stage renderer's figures for the operator, who can't look at the machine that draws. */
export function createStageTelemetry({
  post,
  readSession,
}: {
  readonly post: (type: string, payload: StageTelemetryReport) => void;
  /** Null until there is a show to tell of. */
  readonly readSession: () => Pick<StageTelemetryReport, 'sinkSessionId'> | null;
}) {
  let renderRate = createEventRate();
  let featureRate = createEventRate();
  let hudSnapshot: PerformanceHudSnapshot | null = null;
  let audit: AuditNotice = DISABLED_AUDIT_NOTICE;

  function report({ withAudit }: { readonly withAudit: boolean }) {
    const session = readSession();
    if (!session) return;
    const now = performance.now();
    const rates = {
      authoritativeStageRenderFps: renderRate.read(now),
      authoritativeFeatureFrameFps: featureRate.read(now),
    };
    const hasFigures = hudSnapshot !== null || Object.values(rates).some((rate) => rate !== null);
    post(OUTPUT_AUTHORITATIVE_TELEMETRY_MESSAGE_TYPE, {
      ...session,
      performanceHudSnapshot: hasFigures ? { ...hudSnapshot, ...rates } : null,
      ...(withAudit && { auditSnapshot: audit.snapshot, auditEnabled: audit.enabled }),
    });
  }

  return {
    noteRender: () => renderRate.note(performance.now()),
    noteFeatureModel: () => featureRate.note(performance.now()),
    reportAll: () => report({ withAudit: true }),
    setHudSnapshot(snapshot: PerformanceHudSnapshot | null) {
      hudSnapshot = snapshot;
      report({ withAudit: false });
    },
    setAudit(notice: AuditNotice) {
      const isNews = notice.enabled !== audit.enabled || notice.snapshot !== audit.snapshot;
      audit = notice;
      if (isNews) report({ withAudit: true });
    },
    /** Another show begins. */
    reset() {
      hudSnapshot = null;
      audit = DISABLED_AUDIT_NOTICE;
      renderRate = createEventRate();
      featureRate = createEventRate();
    },
  };
}
