/*
 * Lets the user pick one learn target from a searchable list that floats beside an anchor row.
 * Opening resets the search and marks the current value; the list appears once a placement exists
 * and then takes the focus into its search field. The focus stays there: arrow keys and the
 * pointer move a separate active mark, which Enter or a click turns into a choice. Choosing
 * reports the key and closes, and the value itself belongs to the parent.
 */
import { type KeyboardEvent, type RefObject, useCallback, useEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import type { MidiLearnTargetDefinition } from '#shared';
import { ChevronIcon, FilterIcon } from '../../operator/controls/icons';
import { useDismiss } from '../../page/useDismiss';
import { groupLearnTargetMatches, type LearnTargetMatch, rankLearnTargets } from './rankLearnTargets';
import './learnTargetPicker.css';
import { type FloatingPlacement, useFloatingPlacement } from './useFloatingPlacement';

/**
 * A fixed id, like those of the options, so two open pickers on one page would clash.
 */
const LIST_ID = 'pa-learn-target-listbox';
const GAP_PX = 5;
const MARGIN_PX = 12;
/**
 * Below is preferred as long as it offers this much, even where above has more room.
 */
const LEAST_ROOM_PX = 132;
const GREATEST_HEIGHT_PX = 232;

/**
 * Ties three places together: the id on each option, the search field's active descendant and the
 * lookup for scrolling.
 */
const buildLearnTargetOptionId = (key: string): string => `pa-learn-target-option-${key}`;

/** As wide as its anchor, on the side with room. */
function placePanel(anchor: HTMLElement): FloatingPlacement {
  const { left, top, bottom, width } = anchor.getBoundingClientRect();
  // In a window 800 high, an anchor from 700 to 730 leaves 800 - 730 - 5 - 12 = 53 below and 683
  // above, so the panel goes above, capped at 232 high.
  const below = window.innerHeight - bottom - GAP_PX - MARGIN_PX;
  const above = top - GAP_PX - MARGIN_PX;
  const isAbove = below < LEAST_ROOM_PX && above > below;
  // Both sides can come out negative when the anchor is scrolled out of view or the window is
  // tiny; a negative maxHeight would be invalid CSS.
  const room = Math.max(0, isAbove ? above : below);
  // A panel above is fixed by its bottom edge, 800 - 700 + 5 = 105 in that example, so it stays
  // against the anchor while a search shortens the list.
  return {
    side: isAbove ? 'above' : 'below',
    style: {
      left,
      width,
      maxHeight: Math.min(GREATEST_HEIGHT_PX, room),
      ...(isAbove ? { bottom: window.innerHeight - top + GAP_PX } : { top: bottom + GAP_PX }),
    },
  };
}

function MarkedLabel({ definition: { label }, highlight }: LearnTargetMatch) {
  if (!highlight) return <span>{label}</span>;
  // Start 0 and length 3 split "Brightness" into nothing, a marked "Bri" and "ghtness".
  const end = highlight.start + highlight.length;
  return (
    <span>
      {label.slice(0, highlight.start)}
      <mark>{label.slice(highlight.start, end)}</mark>
      {label.slice(end)}
    </span>
  );
}

/** Chooses what the next controller will drive, from a list that can be searched. */
export function LearnTargetPicker({
  anchorRef,
  definitions,
  disabled,
  value,
  onChange,
}: {
  /** What the list opens beside. */
  anchorRef: RefObject<HTMLElement | null>;
  definitions: readonly MidiLearnTargetDefinition[];
  disabled: boolean;
  /**
   * A key that has no definition is shown on the trigger as it is.
   */
  value: string;
  onChange: (key: string) => void;
}) {
  const triggerRef = useRef<HTMLButtonElement>(null);
  const panelRef = useRef<HTMLDivElement>(null);
  const searchRef = useRef<HTMLInputElement>(null);
  const [isWanted, setIsWanted] = useState(false);
  const [search, setSearch] = useState('');
  // The option the keys act on, apart from the chosen value. It is null when a search finds
  // nothing, and Enter then does nothing.
  const [activeKey, setActiveKey] = useState<string | null>(value);
  const isOpen = isWanted && !disabled;
  // This needs the anchor alone and not the panel's size, so the panel can wait for its placement
  // and be mounted in the right spot.
  const placement = useFloatingPlacement(isOpen, anchorRef, placePanel);
  const isShown = isOpen && placement !== null;
  // Ranking is skipped while the list is closed.
  const matches = isShown ? rankLearnTargets(definitions, search) : [];

  useEffect(() => {
    // Disabling hides an open list at once; dropping the wish as well keeps that list from coming
    // back when the picker is enabled again.
    if (disabled) setIsWanted(false);
  }, [disabled]);
  useEffect(() => {
    if (isShown) searchRef.current?.focus();
  }, [isShown]);
  useEffect(() => {
    // The active option may be filtered out or not rendered, hence the optional call below. With
    // "nearest" an option already in full view doesn't scroll the list.
    if (!isShown || activeKey === null) return;
    document.getElementById(buildLearnTargetOptionId(activeKey))?.scrollIntoView({ block: 'nearest' });
  }, [isShown, activeKey]);

  const close = useCallback(() => setIsWanted(false), []);
  useDismiss(panelRef, {
    isOpen: isShown,
    onDismiss: close,
    ownLayers: '.control-io-target',
    openerRef: triggerRef,
  });

  const choose = (key: string) => {
    onChange(key);
    close();
  };
  const move = (step: 1 | -1) => {
    // Gives -1 when the active key isn't among the matches.
    const index = matches.findIndex(({ definition }) => definition.key === activeKey);
    // With no active match, down goes from -1 to 0, the first. Up would land on -2, so it starts
    // from 0 and reaches -1, the last.
    const start = index < 0 && step < 0 ? 0 : index;
    // Wraps at both ends: of 5 matches, 4 + 1 gives 0, and 0 - 1 gives -1, which at() reads as the
    // last. Without matches the remainder is NaN, at() finds nothing and the active key stays.
    setActiveKey(matches.at((start + step) % matches.length)?.definition.key ?? activeKey);
  };
  const handleKey = (event: KeyboardEvent) => {
    if (event.key === 'Enter' && activeKey !== null) choose(activeKey);
    else if (event.key === 'ArrowDown') move(1);
    else if (event.key === 'ArrowUp') move(-1);
    else return;
    // Reached just for the keys handled above, so the caret doesn't jump on an arrow key; other
    // keys go on to the search field.
    event.preventDefault();
  };

  const open = () => {
    // All three are set in one press, so the list opens unfiltered with the current value active,
    // whatever was typed last time.
    setSearch('');
    setActiveKey(value);
    setIsWanted(true);
  };

  return (
    <>
      <button
        aria-disabled={disabled}
        aria-expanded={isOpen}
        aria-haspopup="listbox"
        aria-label="Learn target"
        className="control-io-target"
        onClick={() => (isOpen ? setIsWanted(false) : open())}
        ref={triggerRef}
        type="button"
      >
        <span>{definitions.find(({ key }) => key === value)?.label ?? value}</span>
        <ChevronIcon />
      </button>
      {isShown &&
        createPortal(
          <div
            className="control-io-targets panel"
            data-show-layer
            data-side={placement.side}
            ref={panelRef}
            style={placement.style}
          >
            <div className="control-io-search">
              <FilterIcon />
              <input
                aria-activedescendant={activeKey === null ? undefined : buildLearnTargetOptionId(activeKey)}
                aria-autocomplete="list"
                aria-controls={LIST_ID}
                aria-expanded
                aria-label="Search learn targets"
                autoComplete="off"
                onKeyDown={handleKey}
                onChange={({ target }) => {
                  setSearch(target.value);
                  // Ranks by the event's text, because the search state still holds the previous
                  // text during this handler. The best match becomes active, so Enter takes it
                  // right away.
                  setActiveKey(rankLearnTargets(definitions, target.value)[0]?.definition.key ?? null);
                }}
                placeholder="Search targets"
                ref={searchRef}
                role="combobox"
                spellCheck={false}
                value={search}
              />
              {search && (
                <span>
                  {matches.length}/{definitions.length}
                </span>
              )}
            </div>
            <div aria-label="Learn target" id={LIST_ID} role="listbox">
              {matches.length === 0 && <p>No target matches {search}.</p>}
              {groupLearnTargetMatches(matches).map(({ group, items }) => (
                <div key={group} role="presentation">
                  <h3 role="presentation">{group}</h3>
                  {items.map((match) => {
                    const { key } = match.definition;
                    return (
                      // biome-ignore lint/a11y/useKeyWithClickEvents: the search field has the keys
                      <div
                        aria-selected={key === value}
                        data-active={key === activeKey || undefined}
                        id={buildLearnTargetOptionId(key)}
                        key={key}
                        onClick={() => choose(key)}
                        onMouseDown={(event) => event.preventDefault()}
                        onPointerMove={() => setActiveKey(key)}
                        role="option"
                        tabIndex={-1}
                      >
                        <MarkedLabel {...match} />
                      </div>
                    );
                  })}
                </div>
              ))}
            </div>
          </div>,
          document.body,
        )}
    </>
  );
}
