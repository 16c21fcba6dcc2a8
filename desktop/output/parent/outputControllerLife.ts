/** The one output controller of this process: made when somebody first needs it, and again after it has ended. */
interface OutputControllerLife<Controller> {
  /** The one there is, or null. */
  get(): Controller | null;
  /** Null once the application is on its way out. */
  ensure(): Promise<Controller | null>;
  /** Settles when it has taken everything down. */
  dispose(): Promise<void>;
}

export function createOutputControllerLife<Controller extends { dispose(): Promise<void> }>({
  create,
  isStopping,
}: {
  create(): Controller;
  isStopping(): boolean;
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
      if (isStopping()) return null;
      controller ??= create();
      return controller;
    },
    async dispose() {
      if (controller) disposal ??= end(controller);
      await disposal;
    },
  };
}
