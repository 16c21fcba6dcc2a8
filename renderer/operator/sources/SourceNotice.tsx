import { useEffect, useRef } from 'react';
import type { SourceNoticeAction, SourceNoticeRecord } from './sourceNoticeRecord';

/** The line above the pill, read out to who can't see it. */
export function SourceNotice({
  notice,
  onAction,
  onTimeout,
}: {
  notice: SourceNoticeRecord | null;
  onAction: (action: SourceNoticeAction) => void;
  onTimeout: (id: string) => void;
}) {
  const { id, timeoutMs } = notice ?? {};
  const onTimeoutRef = useRef(onTimeout);
  onTimeoutRef.current = onTimeout;
  useEffect(() => {
    if (!id || !timeoutMs) return;
    const timer = setTimeout(() => onTimeoutRef.current(id), timeoutMs);
    return () => clearTimeout(timer);
  }, [id, timeoutMs]);

  if (!notice) return null;
  const { message, action } = notice;
  return (
    <div className="source-notice panel" data-testid="source-notice" role="status">
      <span title={message}>{message}</span>
      {action && (
        <button className="text-button" onClick={() => onAction(action.id)} type="button">
          {action.label}
        </button>
      )}
    </div>
  );
}
