import type { AppliedRequestIds } from '#shared';

/** Commands that somebody feels under the fingers. */
const LATENCY_TRACKED_DOMAINS = ['controls', 'camera'] as const;
type TrackedDomain = (typeof LATENCY_TRACKED_DOMAINS)[number];

/** When the newest command of a domain was wanted, sent, applied and seen, by the wall clock. */
interface CommandLatency {
  readonly requestId: number;
  readonly createdAtMs: number;
  readonly sentAtMs: number | null;
  readonly appliedAtMs: number | null;
  readonly renderedAtMs: number | null;
}
type CommandLatencies = Readonly<Record<TrackedDomain, CommandLatency | null>>;

interface CommandLatencyRecorder {
  created(domain: string, requestId: number): void;
  sent(domain: string, requestId: number): void;
  applied(ids: AppliedRequestIds): void;
  /** A frame is finished, and may be the first with this controls request. */
  rendered(controlsRequestId: number | null): void;
  clear(): void;
}

export function createCommandLatencyRecorder(
  /** Null while there is none. */
  onChange: (latencies: CommandLatencies | null) => void,
): CommandLatencyRecorder {
  const latencies: Record<TrackedDomain, CommandLatency | null> = { controls: null, camera: null };
  const findDomain = (domain: string) => LATENCY_TRACKED_DOMAINS.find((tracked) => tracked === domain);

  /** Lays a change over each record that `change` has one for, and tells about all of them at once. */
  function update(
    change: (latency: CommandLatency, domain: TrackedDomain) => Partial<CommandLatency> | null,
  ) {
    let isChanged = false;
    for (const domain of LATENCY_TRACKED_DOMAINS) {
      const latency = latencies[domain];
      const changed = latency && change(latency, domain);
      if (!latency || !changed) continue;
      latencies[domain] = { ...latency, ...changed };
      isChanged = true;
    }
    if (isChanged) onChange({ ...latencies });
  }

  return {
    created(domain, requestId) {
      const tracked = findDomain(domain);
      if (!tracked) return;
      latencies[tracked] = {
        requestId,
        createdAtMs: Date.now(),
        sentAtMs: null,
        appliedAtMs: null,
        renderedAtMs: null,
      };
      onChange({ ...latencies });
    },
    sent(domain, requestId) {
      update((latency, tracked) =>
        tracked === domain && latency.requestId === requestId && latency.sentAtMs === null
          ? { sentAtMs: Date.now() }
          : null,
      );
    },
    applied(ids) {
      update((latency, domain) =>
        latency.appliedAtMs === null && latency.requestId <= ids[domain] ? { appliedAtMs: Date.now() } : null,
      );
    },
    rendered(controlsRequestId) {
      update((latency, domain) => {
        const isShown = domain === 'controls' && latency.requestId === controlsRequestId;
        if (latency.renderedAtMs !== null || (latency.appliedAtMs === null && !isShown)) return null;
        return { appliedAtMs: latency.appliedAtMs ?? Date.now(), renderedAtMs: Date.now() };
      });
    },
    clear() {
      if (!latencies.controls && !latencies.camera) return;
      latencies.controls = null;
      latencies.camera = null;
      onChange(null);
    },
  };
}
