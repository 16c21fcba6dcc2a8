/*
 * Shows the settings button or the open sidebar, and connects that sidebar to the store and the
 * camera. ControlsDock holds the open state, VisibleDock swaps the button for the sidebar, and
 * ConnectedSidebar turns a store snapshot into the panel model and the preset props. Changes go
 * back through the store's actions, and the next snapshot brings them to the screen.
 */
import { type ReactNode, type RefObject, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { CONTROL_SURFACES, type ControlSurface, type ControlValue } from '#engine';
import { isPhoneViewport, useViewportWidth } from '../../page/viewport';
import { useControlsActions, useControlsContext, useControlsSelector } from '../../state/controlsContext';
import type { ControlsStoreSnapshot } from '../../state/controlsStore';
import { useCameraPoseReader } from '../../visualizer/scene/cameraSync';
import type { ControlStatusNotes } from './ControlRow';
import { ControlsSidebar, type FooterAction } from './ControlsSidebar';
import { SettingsIcon } from './icons';
import {
  applyPanelControlChange,
  buildControlsPanelModel,
  CONTROLS_DOCK_WIDTH,
  type PanelControl,
} from './panelModel';
import { useCameraMoved } from './useCameraMoved';
import './controls.css';

/**
 * One shared array, so a host without footer actions passes the same reference on every render.
 */
const NO_ACTIONS: readonly FooterAction[] = [];
const selectSnapshot = (snapshot: ControlsStoreSnapshot): ControlsStoreSnapshot | null => snapshot;
const selectNothing = () => null;

export interface ControlsDockProps {
  surface: ControlSurface;
  visible?: boolean;
  /** How far requested diagnostics have got, by control. */
  controlStatuses?: ControlStatusNotes;
  /** Diagnostics that this host shows in every build. */
  operatorControlKeys?: readonly string[];
  hiddenControlKeys?: readonly string[];
  dockWidth?: string;
  /** Stands beside the settings button. */
  brandAccessory?: ReactNode;
  showUiInFullscreen?: boolean;
  onShowUiInFullscreenChange?: ((value: boolean) => void) | null;
  footerActions?: readonly FooterAction[];
  onOpenFeedback?: (() => void) | null;
  onOpenChange?: ((isOpen: boolean) => void) | null;
  presetSlotsVisible?: boolean;
}

/** The settings button in the window's corner, and the sidebar that it opens. */
export function ControlsDock({ visible = true, ...props }: ControlsDockProps) {
  // Kept above VisibleDock, so a dock that is hidden and shown again is still open if it was
  // before.
  const [isOpen, setIsOpen] = useState(false);
  const { onOpenChange } = props;
  useEffect(() => {
    onOpenChange?.(isOpen);
    // Runs before every new report as well as at unmount. Opening therefore reports false and then
    // true, and a host is never left with true after the dock is gone.
    return () => onOpenChange?.(false);
  }, [isOpen, onOpenChange]);
  return visible ? <VisibleDock {...props} isOpen={isOpen} setIsOpen={setIsOpen} /> : null;
}

function VisibleDock({
  isOpen,
  setIsOpen,
  brandAccessory = null,
  ...sidebar
}: ControlsDockProps & { isOpen: boolean; setIsOpen: (isOpen: boolean) => void }) {
  const buttonRef = useRef<HTMLButtonElement>(null);
  const isPhone = useViewportWidth(isPhoneViewport);
  // Costs nothing until somebody opens it; after that it keeps what was typed and scrolled.
  const wasOpened = useRef(isOpen);
  // Turns true at the first opening and stays so. From then on closing only passes isOpen as
  // false, and the sidebar remains mounted.
  wasOpened.current ||= isOpen;

  const close = useCallback(() => setIsOpen(false), [setIsOpen]);

  // A false here would be written out as the text "false", which a selector for the mere attribute
  // still matches; undefined leaves the attribute out.
  return (
    <div className="controls-dock" data-phone={isPhone || undefined}>
      {!isOpen && (
        <>
          <button
            aria-label="Toggle settings"
            className="floating-button settings-button"
            onClick={() => setIsOpen(true)}
            ref={buttonRef}
            title="Show settings"
            type="button"
          >
            <SettingsIcon />
          </button>
          {brandAccessory && <div className="brand-accessory">{brandAccessory}</div>}
        </>
      )}
      {wasOpened.current && (
        <ConnectedSidebar {...sidebar} isOpen={isOpen} onClose={close} openerRef={buttonRef} />
      )}
    </div>
  );
}

/** Ties the sidebar to the page's controls, presets and camera. */
function ConnectedSidebar({
  surface = CONTROL_SURFACES.listener,
  operatorControlKeys,
  hiddenControlKeys,
  showUiInFullscreen = false,
  onShowUiInFullscreenChange = null,
  presetSlotsVisible = false,
  isOpen,
  onClose,
  ...props
}: Omit<ControlsDockProps, 'visible' | 'brandAccessory'> & {
  isOpen: boolean;
  onClose: () => void;
  openerRef: RefObject<HTMLElement | null>;
}) {
  const store = useControlsContext();
  const actions = useControlsActions();
  // While closed it shows what it showed last, whatever changes: a hidden panel costs nothing.
  const lastShown = useRef(store.getSnapshot());
  // selectNothing gives null for every snapshot, so store changes don't redraw a closed sidebar,
  // and the fallback supplies the last one shown. Opening switches the selector and reads the
  // current state in the same render.
  const snapshot = useControlsSelector(isOpen ? selectSnapshot : selectNothing) ?? lastShown.current;
  lastShown.current = snapshot;
  const reader = useCameraPoseReader();
  const { controlsState, presets, presetName, selectedPresetName, presetsWriteFailed, recallCamera } =
    snapshot;

  // visualizationMethod needs no entry of its own among the dependencies, since it is part of
  // controlsState.
  const model = useMemo(
    () =>
      buildControlsPanelModel({
        controlsState,
        devtoolsEnabled: DEV_BUILD,
        surface,
        method: controlsState.visualizationMethod,
        operatorControlKeys,
        hiddenControlKeys,
        showUiInFullscreen,
        onShowUiInFullscreenChange,
      }),
    [
      controlsState,
      surface,
      operatorControlKeys,
      hiddenControlKeys,
      showUiInFullscreen,
      onShowUiInFullscreenChange,
    ],
  );
  // Reads the state at the moment of the change and not from the render. Two quick changes can so
  // build on each other, and the function stays the same when values change, which the memoized
  // rows rely on.
  const changeControl = useCallback(
    (control: PanelControl, value: ControlValue) =>
      applyPanelControlChange(control, value, store.getSnapshot().controlsState, actions.updateControl),
    [store, actions],
  );

  // Null both when no preset is selected and when the selected one was saved without a camera.
  const selectedCamera = presets.find(({ name }) => name === selectedPresetName)?.camera ?? null;
  // The reader is held back while the sidebar is closed or camera recall is off, so there is no
  // camera to compare with the preset.
  const camera = useCameraMoved(isOpen && recallCamera ? reader : null, selectedCamera);

  return (
    <ControlsSidebar
      controlStatuses={props.controlStatuses}
      controlsState={controlsState}
      footerActions={props.footerActions ?? NO_ACTIONS}
      isOpen={isOpen}
      model={model}
      onChange={changeControl}
      onClose={onClose}
      onOpenFeedback={props.onOpenFeedback}
      openerRef={props.openerRef}
      onResetAll={actions.resetControls}
      presets={{
        presets,
        presetName,
        selectedPresetName,
        presetsWriteFailed,
        recallCamera,
        cameraAvailable: reader !== null,
        presetCameraEdited: camera.moved,
        onRecallCameraChange: actions.setRecallCamera,
        // Recalls the selected preset again by name, then drops what useCameraMoved had noted.
        onRestorePreset: () => {
          actions.recallPreset({ name: selectedPresetName });
          camera.forget();
        },
        onPresetSlotChange: presetSlotsVisible ? actions.setPresetSlot : undefined,
        setPresetName: actions.setPresetName,
        // The pose is read at the moment of saving, whether or not recall is switched on. Without
        // a reader the preset gets null as its camera.
        savePreset: () => actions.savePreset({ cameraPose: reader?.readPose() ?? null }),
        loadPreset: (name) => actions.recallPreset({ name }),
        deletePresets: actions.deletePresets,
        renamePreset: actions.renamePreset,
      }}
      width={props.dockWidth ?? CONTROLS_DOCK_WIDTH}
    />
  );
}
