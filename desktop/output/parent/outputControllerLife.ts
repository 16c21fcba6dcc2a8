/** The one output controller of this process: made when somebody first needs it, and again after it has ended. */
interface OutputControllerLife<Controller> {
  /** The one there is, or null. */
  get(): Controller | null;
  /** Fails once nothing new may be started, with the code of the reason. */
  ensure(): Promise<Controller>;
  /** Settles when it has taken everything down. */
  dispose(): Promise<void>;
}

export function createOutputControllerLife<Controller extends { dispose(): Promise<void> }>({
  create,
  findRefusal,
}: {
  create(): Controller;
  findRefusal(): string | null;
}): OutputControllerLife<Controller> {
  let controller: Controller | null = null;
  let disposal: Promise<void> | null = null;

  async function end(ended: Controller) {
    try {
      await ended.dispose();
    } finally {
      controller = null;
      disposal = null;
    }
  }

  return {
    get: () => controller,
    async ensure() {
      // Two of them would fight for the same helper.
      await disposal?.catch(() => {});
      const code = findRefusal();
      if (code) throw Object.assign(new Error(code), { code });
      controller ??= create();
      return controller;
    },
    async dispose() {
      if (controller) disposal ??= end(controller);
      await disposal;
    },
  };
}
