import { useCallback, useEffect, useMemo, useState } from 'react';
import {
  DEFAULT_PARAMETER_AUTOMATION_CONFIG,
  type ParameterAutomationConfigPatch,
  type ParameterAutomationStatus,
} from '#shared';
import type { AutomationReading } from './controlIoStatus';
import { shareUnchanged } from './shareUnchanged';

const NOTHING_READ: AutomationReading = { config: DEFAULT_PARAMETER_AUTOMATION_CONFIG, status: null };

/** The automation settings and their state in the main process, and the way to change them. */
interface ParameterAutomationHandle extends AutomationReading {
  /** False where no main process stands behind the page. */
  readonly available: boolean;
  /** A change is on its way. */
  readonly busy: boolean;
  /** What it doesn't name stays. What became of it comes with the next status. */
  configure(change: ParameterAutomationConfigPatch): Promise<ParameterAutomationStatus | undefined>;
}

export function useParameterAutomation(): ParameterAutomationHandle {
  const operations = globalThis.desktopApi?.parameterAutomation;
  const [reading, setReading] = useState(NOTHING_READ);
  const [pendingCount, setPendingCount] = useState(0);

  useEffect(() => {
    if (!operations) return;
    let isMounted = true;
    let hasHeard = false;
    const adopt = (news: Partial<AutomationReading>) => {
      if (isMounted) setReading((previous) => shareUnchanged(previous, { ...previous, ...news }));
    };
    const adoptStatus = (status: ParameterAutomationStatus) =>
      adopt({ status, ...(status.config && { config: status.config }) });
    const unsubscribe = operations.subscribeStatus((status) => {
      hasHeard = true;
      adoptStatus(status);
    });
    // An answer may have been on its way longer than the news that came meanwhile.
    const unlessOutdated =
      <Reply>(take: (reply: Reply) => void) =>
      (reply: Reply) => {
        if (!hasHeard && reply) take(reply);
      };
    operations.getConfig().then(
      unlessOutdated((config) => adopt({ config })),
      () => {},
    );
    operations.getStatus().then(unlessOutdated(adoptStatus), () => {});
    return () => {
      isMounted = false;
      unsubscribe();
    };
  }, [operations]);

  const configure = useCallback(
    async (change: ParameterAutomationConfigPatch) => {
      setPendingCount((count) => count + 1);
      try {
        return await operations?.configure(change);
      } catch {
        // What could not be stored holds until Tessel ends.
        return undefined;
      } finally {
        setPendingCount((count) => count - 1);
      }
    },
    [operations],
  );

  const available = operations !== undefined;
  const busy = pendingCount > 0;
  return useMemo(() => ({ available, busy, ...reading, configure }), [available, busy, reading, configure]);
}
