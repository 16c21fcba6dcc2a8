import { disconnectNode } from './audioGraph';

function stopNode(node: AudioBufferSourceNode, stopAt?: number): void {
  try {
    node.stop(stopAt);
  } catch (error) {
    disconnectNode(node);
    // One that never began, or is over, has nothing to stop.
    if (!(error instanceof DOMException && error.name === 'InvalidStateError')) throw error;
  }
}

/** The one decoded buffer that plays, and those before it that were told to stop at a frame still to come. */
export function createBufferVoice() {
  const retiring = new Set<AudioBufferSourceNode>();
  let active: AudioBufferSourceNode | null = null;

  function detach(): AudioBufferSourceNode | null {
    const node = active;
    active = null;
    if (node) node.onended = null;
    return node;
  }

  return {
    read: () => active,
    play(node: AudioBufferSourceNode, startTime: number, offsetSeconds: number): void {
      active = node;
      node.start(startTime, offsetSeconds);
    },
    /** Lets go of the buffer without stopping it: its end has come, or its graph goes away. */
    release: () => disconnectNode(detach()),
    stop(stopAt?: number): void {
      const node = detach();
      if (!node) return;
      if (stopAt === undefined) {
        stopNode(node);
        disconnectNode(node);
        return;
      }
      retiring.add(node);
      node.onended = () => {
        node.onended = null;
        retiring.delete(node);
        disconnectNode(node);
      };
      stopNode(node, stopAt);
    },
    /** What was to sound on until its frame falls silent now. */
    silenceRetiring(): void {
      for (const node of retiring) stopNode(node);
    },
  };
}
