import { type ReactNode, useEffect, useRef } from 'react';

/** One line that says what is wrong, and at most one thing to do about it. */
export interface NoticeRecord<Action extends string> {
  readonly id: string;
  readonly message: string;
  readonly action: { readonly id: Action; readonly label: string } | null;
  /** Null for a line that stays until its reason is gone. */
  readonly timeoutMs: number | null;
}

/** The line above the pill, read out to who can't see it. Its place is always there, since only changes in it are heard. */
export function SourceNotice<Action extends string>({
  notice,
  onAction,
  onTimeout = () => {},
  children,
}: {
  notice: NoticeRecord<Action> | null;
  onAction: (action: Action) => void;
  onTimeout?: (id: string) => void;
  /** Something more urgent, in place of the notice. */
  children?: ReactNode;
}) {
  const { id, timeoutMs } = notice ?? {};
  const onTimeoutRef = useRef(onTimeout);
  onTimeoutRef.current = onTimeout;
  useEffect(() => {
    if (!id || !timeoutMs) return;
    const timer = setTimeout(() => onTimeoutRef.current(id), timeoutMs);
    return () => clearTimeout(timer);
  }, [id, timeoutMs]);

  return (
    <div className="source-notices" role="status">
      {children && <div className="source-notice panel">{children}</div>}
      {notice && !children && (
        <div className="source-notice panel" data-testid="source-notice">
          <span title={notice.message}>{notice.message}</span>
          {notice.action && (
            <button className="text-button" onClick={() => onAction(notice.action!.id)} type="button">
              {notice.action.label}
            </button>
          )}
        </div>
      )}
    </div>
  );
}
