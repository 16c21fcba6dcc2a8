import { Component, lazy, type ReactNode, Suspense } from 'react';
import type { RingFxOptions } from './RingFx';

/** Windows in which no ring is ever shown load none of it. */
const RingFx = lazy(async () => ({ default: (await import('./RingFx')).RingFx }));

/** Shows its fallback for good once its children have failed. */
class RingFxFallbackBoundary extends Component<{ fallback: ReactNode; children: ReactNode }> {
  override state = { hasFailed: false };

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override render() {
    return this.state.hasFailed ? this.props.fallback : this.props.children;
  }
}

/** A control in a ring of flowing metal, or just the control where the ring can't be drawn. */
export function RingFxBoundary({ fallback, ...options }: RingFxOptions & { readonly fallback?: ReactNode }) {
  const plain = fallback ?? options.children;
  return (
    <RingFxFallbackBoundary fallback={plain}>
      <Suspense fallback={plain}>
        <RingFx {...options} />
      </Suspense>
    </RingFxFallbackBoundary>
  );
}
