import { useEffect, useRef } from 'react';
import type { LocalFileEntry } from '../../audio/runtime/localFiles';
import { Switch } from '../../theme/Switch';

interface LocalFileQueuePanelProps {
  readonly queue: readonly LocalFileEntry[];
  readonly activeIndex: number;
  readonly autoplay: boolean;
  readonly onToggleAutoplay: () => void;
  readonly onPick: (index: number) => void;
}

/** The files that follow one another; any of them plays at a click. */
export function LocalFileQueuePanel({
  queue,
  activeIndex,
  autoplay,
  onToggleAutoplay,
  onPick,
}: LocalFileQueuePanelProps) {
  const listRef = useRef<HTMLOListElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: it opens at the current track, and then follows the queue
  useEffect(() => {
    const list = listRef.current!;
    const current = list.querySelector<HTMLElement>('[aria-current]');
    // Not `scrollIntoView`, which would move the sheet as well.
    if (current) list.scrollTop = current.offsetTop - list.offsetTop - list.clientHeight / 3;
  }, [activeIndex]);
  return (
    <section aria-label="Queue" className="source-queue">
      <header>
        <h2>Queue</h2>
        <span>{queue.length} tracks</span>
        {/* biome-ignore lint/a11y/noLabelWithoutControl: the switch is a button, which a label can name */}
        <label>
          Autoplay
          <Switch aria-label="Autoplay" checked={autoplay} onChange={onToggleAutoplay} />
        </label>
      </header>
      <ol ref={listRef}>
        {queue.map(({ id, name }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the same file may stand in the queue more than once
          <li key={`${index}:${id}`}>
            <button
              aria-current={index === activeIndex || undefined}
              aria-label={`Play ${name}`}
              className="source-row"
              data-compact=""
              data-played={index < activeIndex || undefined}
              onClick={() => onPick(index)}
              type="button"
            >
              <span className="source-row-icon">{index + 1}</span>
              <span className="source-row-text">{name}</span>
            </button>
          </li>
        ))}
      </ol>
    </section>
  );
}
