/*
 * Draws the settings panel and holds the state its sections share: the filter text, the wish to
 * manage presets, and the name of the preset whose delete is armed. Control values and presets
 * arrive as props, and changes leave through callbacks. The filter text becomes a query that
 * narrows the folders and hides the presets while it is set. For help, the groups get
 * `help.wiring`, the active key picks a control from the model, and its tooltip is drawn outside
 * the panel. Activity in the panel's body is also reported to the render loop.
 */
import { type CSSProperties, type RefObject, useEffect, useId, useMemo, useRef, useState } from 'react';
import type { ControlValues } from '#engine';
import { useDismiss } from '../../page/useDismiss';
import { lacksGpu } from '../../visualizer/gpu/softwareAdapter';
import { SLOW_GPU_TARGET_FPS } from '../../visualizer/loop/slowGpuGovernor';
import { dispatchUiInteraction, UI_INTERACTION_SOURCES } from '../../visualizer/loop/uiInteraction';
import { ControlGroup } from './ControlGroup';
import type { ControlRowsContext, ControlStatusNotes } from './ControlRow';
import { CONTROLS_FOOTER_LINKS, CONTROLS_SOCIAL_LINKS } from './footerLinks';
import { CloseIcon, FeedbackIcon, FilterIcon, SocialIcon } from './icons';
import { PresetsSection, type PresetsSectionProps } from './PresetsSection';
import type { ControlFolderGroup, ControlsPanelModel, PanelControl } from './panelModel';
import { useControlHelp } from './useControlHelp';

/**
 * Wheel events at 0, 60, 139 and 140 ms make two reports, for the first and the last.
 */
const PANEL_SCROLL_REPORT_INTERVAL_MS = 140;

export interface FooterAction {
  /**
   * Doubles as the React key, so two actions need different labels.
   */
  readonly label: string;
  readonly onSelect: () => void;
}

interface ControlsSidebarProps {
  isOpen: boolean;
  width: string;
  model: ControlsPanelModel;
  controlsState: Readonly<ControlValues>;
  controlStatuses?: ControlStatusNotes;
  onChange: ControlRowsContext['onChange'];
  onClose: () => void;
  /** The button that opens it, drawn anew whenever it closes. */
  openerRef: RefObject<HTMLElement | null>;
  onResetAll: () => void;
  /**
   * Without it, the footer has no feedback button.
   */
  onOpenFeedback?: (() => void) | null;
  footerActions: readonly FooterAction[];
  /**
   * The four left out come from the sidebar, which passes them after spreading these.
   */
  presets: Omit<PresetsSectionProps, 'isManaging' | 'setIsManaging' | 'armedDelete' | 'setArmedDelete'>;
}

/** The render loop leaves its quality alone while somebody is at the controls. */
const notePanelInteraction = (kind: string) =>
  dispatchUiInteraction({ source: UI_INTERACTION_SOURCES.advancedControls, kind });

/**
 * Expects a query already trimmed and in lower case. It is sought as one piece in the label
 * followed by the folder's title: for "Speed" in "Motion", both "motion" and "speed mo" match, but
 * "motion speed" does not. A match in the title alone therefore keeps the whole folder. Folders
 * left empty are dropped, and the model's own groups stay unchanged.
 */
function filterGroups(groups: readonly ControlFolderGroup[], query: string) {
  if (!query) return groups;
  return groups
    .map((group) => ({
      ...group,
      controls: group.controls.filter(({ label }) => `${label} ${group.title}`.toLowerCase().includes(query)),
    }))
    .filter(({ controls }) => controls.length > 0);
}

/** Where the processor draws, no profile can keep what it promises. */
const describeHelp = ({ key, title }: PanelControl) =>
  key === 'renderQualityPreset' && lacksGpu()
    ? `There is no GPU here: with every profile, the picture is as fine as ${SLOW_GPU_TARGET_FPS} FPS allow.`
    : title;

/** The settings panel at the window's edge: presets, every control in its folder, help, and ways out. */
export function ControlsSidebar({
  isOpen,
  width,
  model,
  controlsState,
  controlStatuses,
  onChange,
  onClose,
  openerRef,
  onResetAll,
  onOpenFeedback,
  footerActions,
  presets,
}: ControlsSidebarProps) {
  const rootRef = useRef<HTMLElement>(null);
  const bodyRef = useRef<HTMLDivElement>(null);
  const filterRef = useRef<HTMLInputElement>(null);
  // Starting at minus infinity lets the first wheel event through. A ref, since a new time needs
  // no new drawing.
  const lastScrollReport = useRef(Number.NEGATIVE_INFINITY);
  const [filter, setFilter] = useState('');
  // Only a wish: the manager shows while there are presets as well, which also covers the render
  // before the effect below withdraws it.
  const [wantsManaging, setIsManaging] = useState(false);
  const [armedDelete, setArmedDelete] = useState('');
  const tooltipId = useId();
  const help = useControlHelp(tooltipId);
  const { closeNow: closeHelp } = help;

  // "  Blur " becomes "blur". Spaces alone give an empty query, so every folder and the presets
  // stay, though the clear button shows.
  const query = filter.trim().toLowerCase();
  const groups = useMemo(() => filterGroups(model.folderGroups, query), [model, query]);
  // Searches the whole model, not the filtered groups. A control with an empty title gets no
  // tooltip.
  const explained = model.folderGroups
    .flatMap(({ controls }) => controls)
    .find(({ key, title }) => key === help.activeKey && title);

  const hasPresets = presets.presets.length > 0;
  // Once the last preset is gone the wish is dropped. Otherwise the next preset saved would open
  // the manager unasked.
  useEffect(() => {
    if (!hasPresets) setIsManaging(false);
  }, [hasPresets]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another search begins at its first match
  useEffect(() => {
    // Depends on the trimmed query, so typing a trailing space leaves the list where it is.
    bodyRef.current?.scrollTo(0, 0);
  }, [query]);

  const isHelpOpen = help.activeKey !== null;
  useDismiss(rootRef, {
    isOpen,
    openerRef,
    closesOutside: false,
    // While help is active, a dismissal closes only that; the next one closes the panel.
    onDismiss: () => (isHelpOpen ? closeHelp() : onClose()),
  });

  // Opening clears the scroll limit, so the first wheel event counts even right after the last
  // session. Closing must end the help explicitly: its tooltip is not inside the `aside`, so
  // `inert` does not reach it.
  useEffect(() => {
    if (isOpen) lastScrollReport.current = Number.NEGATIVE_INFINITY;
    else closeHelp();
  }, [isOpen, closeHelp]);

  const reportScroll = () => {
    const now = performance.now();
    if (now - lastScrollReport.current < PANEL_SCROLL_REPORT_INTERVAL_MS) return;
    // Set only when a report goes out. If skipped events moved it too, steady scrolling would be
    // reported once and then never until a pause.
    lastScrollReport.current = now;
    notePanelInteraction('scroll');
  };

  return (
    <>
      <aside
        aria-label="Settings"
        className="controls-sidebar"
        data-open={isOpen}
        inert={!isOpen}
        ref={rootRef}
        style={{ '--dock-width': width } as CSSProperties}
        tabIndex={-1}
      >
        <div className="controls-panel panel">
          <header className="controls-header">
            <h1>Settings</h1>
            <button
              aria-label="Close settings"
              className="icon-button"
              onClick={onClose}
              title="Close settings"
              type="button"
            >
              <CloseIcon />
            </button>
          </header>
          <div className="controls-filter">
            <FilterIcon />
            <input
              aria-label="Filter controls"
              autoComplete="off"
              onChange={(event) => setFilter(event.target.value)}
              onKeyDown={(event) => {
                // With text in the field, Escape clears it and goes no further. In an empty field
                // the key is left to bubble.
                if (event.key !== 'Escape' || !filter) return;
                event.stopPropagation();
                setFilter('');
              }}
              placeholder="Filter controls"
              ref={filterRef}
              value={filter}
            />
            {filter && (
              <button
                aria-label="Clear filter"
                className="icon-button"
                onClick={() => {
                  setFilter('');
                  // The clear button vanishes with the text, and the focus would be lost with it.
                  filterRef.current?.focus();
                }}
                type="button"
              >
                <CloseIcon size={12} />
              </button>
            )}
          </div>
          {/* biome-ignore lint/a11y/noStaticElementInteractions: only notices that somebody is here */}
          <div
            className="controls-body"
            onFocus={() => notePanelInteraction('focus')}
            onKeyDown={() => notePanelInteraction('keyboard')}
            onPointerDown={() => notePanelInteraction('pointer')}
            onPointerEnter={() => notePanelInteraction('hover')}
            onWheel={reportScroll}
            ref={bodyRef}
          >
            {!query && (
              <PresetsSection
                {...presets}
                armedDelete={armedDelete}
                isManaging={wantsManaging && hasPresets}
                setArmedDelete={setArmedDelete}
                setIsManaging={setIsManaging}
              />
            )}
            {groups.map((group) => (
              <ControlGroup
                controlStatuses={controlStatuses}
                controlsState={controlsState}
                group={group}
                help={help.wiring}
                isFilterActive={query !== ''}
                key={group.id}
                onChange={onChange}
              />
            ))}
            {query && groups.length === 0 && (
              <p className="controls-no-match">No controls match “{filter.trim()}”.</p>
            )}
            <footer className="controls-footer">
              <div className="controls-footer-actions">
                <button
                  className="text-button"
                  onClick={() => {
                    // A delete pressed once must not stay armed across a reset.
                    setArmedDelete('');
                    onResetAll();
                  }}
                  title="Restore default settings"
                  type="button"
                >
                  Reset all
                </button>
                {onOpenFeedback && (
                  <button
                    className="text-button"
                    onClick={onOpenFeedback}
                    title="Report a bug or share feedback"
                    type="button"
                  >
                    <FeedbackIcon /> Feedback
                  </button>
                )}
              </div>
              <nav aria-label="Resources" className="controls-links">
                {CONTROLS_FOOTER_LINKS.map(({ label, address }) => (
                  <a href={address} key={label} rel="noreferrer" target="_blank">
                    {label}
                  </a>
                ))}
                {footerActions.map(({ label, onSelect }) => (
                  <button className="plain-button" key={label} onClick={onSelect} type="button">
                    {label}
                  </button>
                ))}
                <span className="controls-social">
                  {CONTROLS_SOCIAL_LINKS.map(({ label, service, address }) => (
                    <a
                      aria-label={label}
                      href={address}
                      key={label}
                      rel="noreferrer"
                      target="_blank"
                      title={label}
                    >
                      <SocialIcon service={service} />
                    </a>
                  ))}
                </span>
              </nav>
            </footer>
          </div>
        </div>
      </aside>
      {explained && (
        <div
          className="control-tooltip panel"
          data-placed={help.placement !== null}
          id={tooltipId}
          onPointerEnter={help.keepOpen}
          onPointerLeave={help.closeLater}
          ref={help.tooltipRef}
          role="tooltip"
          style={{
            left: help.placement?.left ?? -9999,
            top: help.placement?.top ?? -9999,
            transformOrigin: help.placement?.transformOrigin,
          }}
        >
          <strong>{explained.label}</strong>
          {describeHelp(explained)}
        </div>
      )}
    </>
  );
}
