/** Takes a connection apart; one that is gone already, or belongs to a closed context, is no failure. */
export function disconnectNode(node: AudioNode | null | undefined, target?: AudioNode): void {
  try {
    if (target) node?.disconnect(target);
    else node?.disconnect();
  } catch {
    // Nothing is left to take apart.
  }
}

export function stopStream(stream: MediaStream | null | undefined): void {
  for (const track of stream?.getTracks() ?? []) track.stop();
}
