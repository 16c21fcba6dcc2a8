import { type ReactNode, useEffect, useRef, useState } from 'react';

/** One line that says what is wrong, and at most one thing to do about it. */
export interface NoticeRecord<Action extends string> {
  readonly id: string;
  readonly message: string;
  readonly action: { readonly id: Action; readonly label: string } | null;
  /** Null for a line that stays until its reason is gone. */
  readonly timeoutMs: number | null;
}

interface NoticeHandlers<Action extends string> {
  readonly onAction: (action: Action) => void;
  readonly onTimeout?: (id: string) => void;
}

function ShownNotice<Action extends string>({
  notice: { id, message, action, timeoutMs },
  onAction,
  onTimeout = () => {},
}: NoticeHandlers<Action> & { notice: NoticeRecord<Action> }) {
  // Somebody may be about to read it, or to press its button.
  const [isHeld, setHeld] = useState(false);
  const onTimeoutRef = useRef(onTimeout);
  onTimeoutRef.current = onTimeout;
  useEffect(() => {
    if (!timeoutMs || isHeld) return;
    const timer = setTimeout(() => onTimeoutRef.current(id), timeoutMs);
    return () => clearTimeout(timer);
  }, [id, timeoutMs, isHeld]);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only notices that somebody is here
    <div
      className="source-notice panel"
      data-testid="source-notice"
      onBlur={() => setHeld(false)}
      onFocus={() => setHeld(true)}
      onPointerEnter={() => setHeld(true)}
      onPointerLeave={() => setHeld(false)}
    >
      <span title={message}>{message}</span>
      {action && (
        <button className="text-button" onClick={() => onAction(action.id)} type="button">
          {action.label}
        </button>
      )}
    </div>
  );
}

/** The line above the pill, read out to who can't see it. Its place is always there, since only changes in it are heard. */
export function SourceNotice<Action extends string>({
  notice,
  children,
  ...handlers
}: NoticeHandlers<Action> & {
  readonly notice: NoticeRecord<Action> | null;
  /** Something more urgent, in place of the notice. */
  readonly children?: ReactNode;
}) {
  return (
    <div className="source-notices" role="status">
      {children && <div className="source-notice panel">{children}</div>}
      {/* Another name in it is another line, with its own time to be read. */}
      {notice && !children && <ShownNotice key={notice.message} notice={notice} {...handlers} />}
    </div>
  );
}
