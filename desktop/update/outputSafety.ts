/** Whoever knows whether a download or an installation would disturb a show. */
export interface UpdateWorkSafetyOwner {
  getUpdateWorkSafe(): boolean;
  subscribeUpdateWorkSafe(listener: (safe: boolean) => void): () => void;
}

/** Follows one output controller after the other; without any, nothing is safe. */
export interface DesktopUpdateOutputSafety extends UpdateWorkSafetyOwner {
  setOwner(owner: UpdateWorkSafetyOwner | null): void;
  dispose(): void;
}

export function createDesktopUpdateOutputSafety(): DesktopUpdateOutputSafety {
  const listeners = new Set<(safe: boolean) => void>();
  let safe = false;
  let generation = 0;
  let leaveOwner = () => {};
  let isDisposed = false;

  function setSafe(next: boolean) {
    if (next === safe) return;
    safe = next;
    for (const listener of [...listeners]) listener(safe);
  }

  function setOwner(owner: UpdateWorkSafetyOwner | null) {
    if (isDisposed) return;
    const own = ++generation;
    leaveOwner();
    leaveOwner = () => {};
    setSafe(false);
    if (!owner) return;
    const refresh = () => {
      if (own === generation) setSafe(owner.getUpdateWorkSafe());
    };
    leaveOwner = owner.subscribeUpdateWorkSafe(refresh);
    refresh();
  }

  return {
    getUpdateWorkSafe: () => safe,
    subscribeUpdateWorkSafe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    setOwner,
    dispose() {
      setOwner(null);
      isDisposed = true;
      listeners.clear();
    },
  };
}
