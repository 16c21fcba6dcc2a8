import { useEffect, useRef } from 'react';

/** One line that says what is wrong, and at most one thing to do about it. */
export interface NoticeRecord<Action extends string> {
  readonly id: string;
  readonly message: string;
  readonly action: { readonly id: Action; readonly label: string } | null;
  /** Null for a line that stays until its reason is gone. */
  readonly timeoutMs: number | null;
}

/** The line above the pill, read out to who can't see it. */
export function SourceNotice<Action extends string>({
  notice,
  onAction,
  onTimeout = () => {},
}: {
  notice: NoticeRecord<Action> | null;
  onAction: (action: Action) => void;
  onTimeout?: (id: string) => void;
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
