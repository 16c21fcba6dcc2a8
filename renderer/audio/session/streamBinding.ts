import { disconnectNode } from './audioGraph';

/** Ties a media element to the audio graph, one at a time. */
export function createStreamBinding({
  readTargets,
  onEnded,
  onDurationChange,
}: {
  readonly readTargets: () => { readonly context: AudioContext; readonly targets: readonly AudioNode[] };
  readonly onEnded: (element: HTMLMediaElement) => void;
  readonly onDurationChange: (element: HTMLMediaElement) => void;
}) {
  // The platform allows an element one source node, for good: one that comes back gets its own again.
  const nodes = new WeakMap<HTMLMediaElement, MediaElementAudioSourceNode>();
  let element: HTMLMediaElement | null = null;
  let node: MediaElementAudioSourceNode | null = null;
  const handleEnded = () => element && onEnded(element);
  const handleDurationChange = () => element && onDurationChange(element);

  function release(): void {
    element?.removeEventListener('ended', handleEnded);
    element?.removeEventListener('error', handleEnded);
    element?.removeEventListener('durationchange', handleDurationChange);
    disconnectNode(node);
    element = null;
    node = null;
  }

  return {
    read: () => element,
    release,
    bind(next: HTMLMediaElement): void {
      if (element === next) return;
      release();
      const { context, targets } = readTargets();
      const known = nodes.get(next);
      node = known?.context === context ? known : context.createMediaElementSource(next);
      nodes.set(next, node);
      for (const target of targets) node.connect(target);
      element = next;
      next.addEventListener('ended', handleEnded);
      // What is damaged from here on ends here.
      next.addEventListener('error', handleEnded);
      next.addEventListener('durationchange', handleDurationChange);
    },
  };
}
