/*
 * Wraps its children in `ErrorBoundary` and decides what replaces them after a failed render: the
 * caller's fallback, called with the error and `retry` if it is a function, or else an alert with
 * a retry button.
 */
import type { ReactNode } from 'react';
import './renderErrorBoundary.css';
import { ErrorBoundary } from './ErrorBoundary';

/** Surrounds a render canvas: when the picture fails, the interface over it stays. */
export function RenderErrorBoundary({
  children,
  resetKey,
  onError,
  fallback,
}: {
  children?: ReactNode;
  resetKey?: string | number | null;
  onError?: (error: unknown) => void;
  fallback?: ReactNode | ((failure: { error: unknown; retry: () => void }) => ReactNode);
}) {
  return (
    <ErrorBoundary
      onError={onError}
      renderFallback={(error, retry) => {
        if (typeof fallback === 'function') return fallback({ error, retry });
        // Compared with undefined and not for truthiness, so that a caller can pass null to show
        // nothing.
        if (fallback !== undefined) return fallback;
        return (
          <div className="render-failure" role="alert">
            <p>Rendering stopped unexpectedly.</p>
            <button className="text-button" onClick={retry} type="button">
              Retry render
            </button>
          </div>
        );
      }}
      resetKey={resetKey}
    >
      {children}
    </ErrorBoundary>
  );
}
