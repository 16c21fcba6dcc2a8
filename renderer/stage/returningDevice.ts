import { RETURN_PAUSES_MS } from '../audio/session/returnPauses';

/** Opens a device again that the show has lost: nobody should have to go live anew because of a loose plug. */
export function createReturningDevice({
  open,
  onChange,
}: {
  /** Whether it runs again. */
  readonly open: () => Promise<boolean>;
  readonly onChange: () => void;
}) {
  let loss: { readonly isWanted: () => boolean } | null = null;

  return {
    isAwaited: () => loss?.isWanted() === true,
    /** False when it doesn't come back although it is wanted all the time. */
    async awaitReturn(isWanted: () => boolean): Promise<boolean> {
      const own = { isWanted };
      loss = own;
      onChange();
      let isBack = false;
      for (const pauseMs of RETURN_PAUSES_MS) {
        await new Promise((resolve) => setTimeout(resolve, pauseMs));
        if (loss !== own || !isWanted()) break;
        isBack = await open().catch(() => false);
        if (isBack) break;
      }
      if (loss === own) {
        loss = null;
        onChange();
      }
      return isBack || !isWanted();
    },
  };
}
