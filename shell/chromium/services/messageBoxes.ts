import type { MessageBoxOptions } from '../../contract/dialogs';
import type { ShellEvent } from '../documentMessages';
import type { LivePage } from '../pages/page';

/** A page that doesn't show a question by then is too busy to show any, or frozen. */
const PATIENCE_MS = 3000;

/** Questions drawn over pages, each waiting for its answer. */
export interface MessageBoxes {
  /** Rejects when the page doesn't show it in time, or goes away with the question open. */
  ask(live: LivePage, box: MessageBoxOptions, patienceMs?: number): Promise<number>;
  hear(event: ShellEvent): void;
  /** The page's document is gone. */
  forget(live: LivePage): void;
}

export function createMessageBoxes(): MessageBoxes {
  const open = new Map<
    number,
    { live: LivePage; timer: NodeJS.Timeout; resolve(button: number): void; reject(error: Error): void }
  >();
  let lastId = 0;

  const take = (id: number) => {
    const box = open.get(id);
    open.delete(id);
    clearTimeout(box?.timer);
    return box;
  };
  return {
    ask: (live, box, patienceMs = PATIENCE_MS) =>
      new Promise((resolve, reject) => {
        const id = ++lastId;
        const giveUp = () => {
          take(id)?.reject(new Error('The page does not answer.'));
          live.order({ kind: 'hide-box', id });
        };
        open.set(id, { live, timer: setTimeout(giveUp, patienceMs), resolve, reject });
        if (!live.order({ kind: 'show-box', id, box })) giveUp();
      }),
    hear(event) {
      if (event.kind === 'box-shown') clearTimeout(open.get(event.id)?.timer);
      if (event.kind === 'box-answer') take(event.id)?.resolve(event.button);
    },
    forget(live) {
      for (const [id, box] of [...open])
        if (box.live === live) take(id)?.reject(new Error('The page was closed with its question open.'));
    },
  };
}
