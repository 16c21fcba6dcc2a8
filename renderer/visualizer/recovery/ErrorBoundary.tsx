import { Component, type ErrorInfo, type ReactNode } from 'react';

interface ErrorBoundaryProps {
  readonly children?: ReactNode;
  /** What stands in place of the children after one of them failed; `retry` renders them again from scratch. */
  renderFallback(error: unknown, retry: () => void): ReactNode;
  readonly onError?: ((error: unknown, info: ErrorInfo) => void) | undefined;
  /** A new one ends a failure that belonged to the old one. */
  readonly resetKey?: string | number | null | undefined;
}

type State = { readonly failure: { readonly error: unknown } | null };

/** Keeps a component that fails while it renders from taking down what lies around it. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, State> {
  override state: State = { failure: null };

  static getDerivedStateFromError(error: unknown): State {
    return { failure: { error } };
  }

  override componentDidCatch(error: unknown, info: ErrorInfo): void {
    this.props.onError?.(error, info);
  }

  override componentDidUpdate({ resetKey }: ErrorBoundaryProps, { failure }: State): void {
    // A failure that came with the new key is the new key's own.
    if (failure && this.state.failure && resetKey !== this.props.resetKey) this.retry();
  }

  readonly retry = () => this.setState({ failure: null });

  override render(): ReactNode {
    const { failure } = this.state;
    return failure ? this.props.renderFallback(failure.error, this.retry) : this.props.children;
  }
}
