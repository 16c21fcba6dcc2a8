import type { ErrorInfo, ReactNode } from 'react';
import './appCrashBoundary.css';
import { ErrorBoundary } from './ErrorBoundary';

interface CrashRecovery {
  readonly error: unknown;
  /** Renders the page's content again from scratch. */
  retry(): void;
  /** Starts the whole page again. */
  reload(): void;
}

/** The outermost component of a page: what fails below it is replaced by a way back, never by an empty window. */
export function AppCrashBoundary({
  children,
  surfaceName = 'Tessel',
  onError,
  fallback,
  onReload,
  isShowOnAir = () => false,
  resetKey,
}: {
  children?: ReactNode;
  surfaceName?: string;
  onError?: (error: unknown, info: ErrorInfo) => void;
  /** In place of the recovery screen; null shows nothing. */
  fallback?: ReactNode | ((recovery: CrashRecovery) => ReactNode);
  onReload?: () => void;
  /** A show runs elsewhere, and would end with a new start: then only the reload is offered, which asks first. */
  isShowOnAir?: () => boolean;
  resetKey?: string | number | null;
}) {
  const reload = () => (onReload ? onReload() : window.location.reload());
  return (
    <ErrorBoundary
      onError={onError}
      renderFallback={(error, retry) => {
        if (typeof fallback === 'function') return fallback({ error, retry, reload });
        if (fallback !== undefined) return fallback;
        const isOnAir = isShowOnAir();
        return (
          <div className="crash-screen" role="alert">
            <p>
              {surfaceName} stopped unexpectedly.
              {isOnAir && ' The show goes on. Reloading this window ends it.'}
            </p>
            <div className="crash-screen-actions">
              {!isOnAir && (
                <button className="text-button" onClick={retry} type="button">
                  Try again
                </button>
              )}
              <button className="text-button" onClick={reload} type="button">
                Reload Tessel
              </button>
            </div>
          </div>
        );
      }}
      resetKey={resetKey}
    >
      {children}
    </ErrorBoundary>
  );
}
