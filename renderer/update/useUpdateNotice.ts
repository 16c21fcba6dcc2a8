import { useEffect, useState } from 'react';
import { readErrorMessage } from '#engine';
import type { DesktopUpdateStatus } from '#shared';
import { DOWNLOAD_UNAVAILABLE, type PrimaryRequest, type UpdateAction } from './updateNoticeModel';

/** A check may be over before anybody has seen it begin. */
const UPDATE_CHECK_SHIMMER_MS = 1100;

/** The newest status with what this notice has asked for, and what people can ask next. */
export function useUpdateNotice() {
  const updates = globalThis.desktopApi?.updates;
  const [status, setStatus] = useState<DesktopUpdateStatus | null>(null);
  const [isOpen, setOpen] = useState(false);
  const [pending, setPending] = useState<UpdateAction | null>(null);
  const [localError, setLocalError] = useState<string | null>(null);
  const [shimmeringCheck, setShimmeringCheck] = useState(0);

  useEffect(() => {
    if (shimmeringCheck === 0) return;
    const timer = setTimeout(() => setShimmeringCheck(0), UPDATE_CHECK_SHIMMER_MS);
    return () => clearTimeout(timer);
  }, [shimmeringCheck]);

  useEffect(() => {
    if (!updates) return;
    let isMounted = true;
    let told: DesktopUpdateStatus | null = null;
    const receive = (next: DesktopUpdateStatus) => {
      if (!isMounted) return;
      setStatus(next);
      setLocalError(null);
      if (next.phase === 'checking') return;
      // Whoever has put the panel away keeps it away, however often a show begins, until there is something new to say.
      const isOffer = next.phase === 'available' || next.installRecoveryRequired;
      const isNews =
        next.update?.version !== told?.update?.version || (next.error !== null && next.error !== told?.error);
      if (isOffer && (!told || isNews)) setOpen(true);
      told = isOffer ? next : null;
    };
    const unsubscribe = updates.subscribeStatus(receive);
    updates.getStatus().then(receive, () => {});
    return () => {
      isMounted = false;
      unsubscribe();
    };
  }, [updates]);

  /** One request at a time; its failure is told in the panel. */
  async function request(action: UpdateAction, ask: () => Promise<void>) {
    if (pending) return;
    setPending(action);
    try {
      await ask();
    } catch (error) {
      setLocalError(action === 'installer' ? DOWNLOAD_UNAVAILABLE : readErrorMessage(error));
      setOpen(true);
    } finally {
      setPending(null);
    }
  }

  async function openInstaller() {
    const { ok } = await updates!.openManualDownload();
    setLocalError(ok ? null : DOWNLOAD_UNAVAILABLE);
  }

  const downloadInstaller = () => request('installer', openInstaller);

  return {
    status,
    isOpen,
    setOpen,
    pending,
    localError,
    isShimmering: shimmeringCheck > 0,
    check() {
      if (!status?.configured || pending) return;
      setShimmeringCheck((count) => count + 1);
      request('check', async () => {
        const next = await updates!.checkNow();
        setStatus(next);
        setLocalError(null);
        setOpen(next.phase === 'available' || next.phase === 'error' || next.installRecoveryRequired);
      });
    },
    runPrimary(name: PrimaryRequest) {
      if (name === 'openManualDownload') return downloadInstaller();
      return request('primary', async () => {
        const answer = await updates![name]();
        // The application ends: this request is its last.
        if ('ok' in answer && answer.ok) return new Promise<never>(() => {});
        // How a restart failed, the next status tells.
        if ('phase' in answer) setStatus(answer);
        setLocalError(null);
      });
    },
    downloadInstaller,
  };
}
