/*
 * Lays out the setup dialog: a row of channel tabs, one panel for each and a footer on how changes
 * are kept. The open tab belongs to the parent, which gets a press through a callback and passes
 * the new tab back. One frozen list of channels drives both the tabs and the panels, and its ids
 * key the status dots and the panel contents.
 */
import { type ReactNode, type RefObject, useEffect, useRef } from 'react';
import type { AutomationPersistMode } from '#shared';
import { useDismiss } from '../../page/useDismiss';
import { ControlIoSelect, StatusDot } from './ControlIoCard';
import type { ControlIoVariant } from './controlIoStatus';
import type { FloatingPlacement } from './useFloatingPlacement';

/**
 * The ids are literal types here, so the tab type and both records below follow from this list. A
 * channel added here fails to compile wherever its variant or panel isn't supplied.
 */
const CONTROL_IO_CHANNEL_TABS = Object.freeze([
  { id: 'osc', label: 'OSC In' },
  { id: 'midi', label: 'MIDI In' },
  { id: 'data', label: 'Data Out' },
] as const);
export type ControlIoTab = (typeof CONTROL_IO_CHANNEL_TABS)[number]['id'];

/** How automated changes are kept, and how many there were. */
export function ControlIoFooter({
  persistMode,
  isBusy,
  readout,
  readoutTitle,
  onPersistModeChange,
}: {
  persistMode: AutomationPersistMode;
  isBusy: boolean;
  readout: string;
  readoutTitle: string;
  /**
   * The select speaks in plain strings, and the cast to a mode holds because its two options are
   * the literals none and debounced. An option with another value would pass the cast unchecked.
   */
  onPersistModeChange: (mode: AutomationPersistMode) => void;
}) {
  return (
    <footer className="control-io-footer">
      <ControlIoSelect
        help="Session Only applies changes temporarily. Remember saves changed visual settings."
        isBusy={isBusy}
        name="Control changes"
        onChange={(mode) => onPersistModeChange(mode as AutomationPersistMode)}
        options={[
          { value: 'none', name: 'Session only' },
          { value: 'debounced', name: 'Remember' },
        ]}
        value={persistMode}
      />
      <p aria-label={readoutTitle} role="note" title={readoutTitle}>
        {readout}
      </p>
    </footer>
  );
}

/** The sheet of all channels, one behind each tab. What is hidden keeps its state. */
export function ControlIoSheet({
  placement,
  openerRef,
  onClose,
  tab,
  onTabChange,
  variants,
  panels,
  footer,
}: {
  placement: FloatingPlacement;
  openerRef: RefObject<HTMLElement | null>;
  onClose: () => void;
  tab: ControlIoTab;
  onTabChange: (tab: ControlIoTab) => void;
  variants: Readonly<Record<ControlIoTab, ControlIoVariant>>;
  /**
   * All three are rendered at once and the unselected ones merely hidden, so a half-typed field
   * outlives a change of tab. Their effects run on while hidden, too.
   */
  panels: Readonly<Record<ControlIoTab, ReactNode>>;
  /**
   * Stands outside the panels and is shared by the two inputs: it stays mounted between osc and
   * midi, and is unmounted while data is open.
   */
  footer: ReactNode;
}) {
  const sheetRef = useRef<HTMLDivElement>(null);
  // Whoever opened it closes it at a click outside, as it does with its other sheets.
  useDismiss(sheetRef, { isOpen: true, onDismiss: onClose, closesOutside: false, openerRef });
  // Runs once, after the first render, when the selected tab is already in the page. With the tab
  // as a dependency it would pull the focus at each change of tab.
  useEffect(() => {
    // It stands at the page's end, far from the button that opened it.
    sheetRef.current?.querySelector<HTMLElement>('[aria-selected="true"]')?.focus();
  }, []);
  return (
    <div
      aria-label="Control I/O setup"
      className="control-io-sheet panel"
      data-show-layer
      data-side={placement.side}
      ref={sheetRef}
      role="dialog"
      style={placement.style}
    >
      <div aria-label="Channels" className="control-io-tabs" role="tablist">
        {CONTROL_IO_CHANNEL_TABS.map(({ id, label }) => (
          <button
            aria-selected={id === tab}
            className="control-io-tab"
            key={id}
            onClick={() => onTabChange(id)}
            role="tab"
            type="button"
          >
            <StatusDot variant={variants[id]} />
            {label}
          </button>
        ))}
      </div>
      <div className="control-io-body">
        {CONTROL_IO_CHANNEL_TABS.map(({ id, label }) => (
          <div aria-label={label} hidden={id !== tab} key={id} role="tabpanel">
            {panels[id]}
          </div>
        ))}
        {tab !== 'data' && footer}
      </div>
    </div>
  );
}
