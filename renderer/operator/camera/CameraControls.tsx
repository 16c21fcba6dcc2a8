/*
 * Draws a draggable pill that unfolds into a panel of camera actions, a readout of the position
 * and a sheet of saved views. Pointer, focus, an open sheet and typing each set a state of their
 * own, and the panel is unfolded while at least one of them holds. The component doesn't move the
 * camera: presets, reset, lock and chosen poses go out through callbacks, and the results come
 * back as props or through the pose ref. Several effects clear the states that browser events
 * alone would leave standing.
 */
import { type CSSProperties, type RefObject, useEffect, useRef, useState } from 'react';
import { CAMERA_VIEW_PRESETS, type CameraPose, type CameraViewPreset } from '#engine';
import { useDismiss } from '../../page/useDismiss';
import { isPhoneViewport, useViewportWidth } from '../../page/viewport';
import { CameraButton } from './CameraButton';
import { CameraCoordinateCapsule, type CameraCoordinateCapsuleHandle } from './CameraCoordinateCapsule';
import { CameraViewsSheet } from './CameraViewsSheet';
import { CameraIcon, LockIcon, PositionIcon, ResetIcon, SideViewIcon, TopViewIcon, ViewsIcon } from './icons';
import { useDraggablePanel } from './useDraggablePanel';
import { useLivePosition } from './useLivePosition';
import './camera.css';

export interface CameraControlsProps {
  /**
   * Null, or a preset without a button here, leaves both view buttons unpressed and hides the
   * highlight.
   */
  activePreset?: CameraViewPreset | null;
  /**
   * Used for reading the current pose when the ref is absent or still empty.
   */
  cameraPose?: CameraPose | null;
  /** The pose the renderer last drew, which the readout follows. */
  cameraPoseRef?: RefObject<CameraPose | null> | null;
  onPresetSelect?: ((preset: CameraViewPreset) => void) | null;
  onPresetReset?: (() => void) | null;
  /** Without it positions are only read, and there are no saved views. */
  onViewSelect?: ((pose: CameraPose) => void) | null;
  /** Told while something is open that must not fade away. */
  onChromeHoldChange?: ((isHeld: boolean) => void) | null;
  cameraLocked?: boolean;
  /**
   * Gets the wanted state, not the present one. The lock is not kept here, so the button changes
   * only when cameraLocked does.
   */
  onToggleLock?: ((isLocked: boolean) => void) | null;
  zIndex?: number;
  position?: CSSProperties['position'];
  topInset?: string;
  rootTestId?: string;
  topButtonTestId?: string;
  sideButtonTestId?: string;
  resetButtonTestId?: string;
}

/**
 * Has to match the order of the two view buttons below, which compare the index with 0 and 1; the
 * highlight is placed by the same index.
 */
const PRESET_ORDER: readonly CameraViewPreset[] = [CAMERA_VIEW_PRESETS.topDown, CAMERA_VIEW_PRESETS.side];
const PILL_TOOLTIP = 'Camera controls: hover to expand. Drag to move.';

/** The small pill that opens into everything one can do with the camera. */
export function CameraControls({
  activePreset = null,
  cameraPose = null,
  cameraPoseRef = null,
  onPresetSelect = null,
  onPresetReset = null,
  onViewSelect = null,
  onChromeHoldChange = null,
  cameraLocked = false,
  onToggleLock = null,
  zIndex = 61,
  position = 'absolute',
  topInset,
  ...testIds
}: CameraControlsProps) {
  const rootRef = useRef<HTMLDivElement>(null);
  // Reaches the editing inside the capsule. It is null while there is no readout, and pressing the
  // position button then does nothing. That button prevents the default of pointerdown so that the
  // press doesn't take the focus out of a field before the click toggles the typing.
  const capsuleRef = useRef<CameraCoordinateCapsuleHandle>(null);
  const isPhone = useViewportWidth(isPhoneViewport);
  // The offset is added to the -50% that centers the controls: after a drag of 60 pixels to the
  // right, translate is calc(-50% + 60px).
  const drag = useDraggablePanel();
  // For a mouse this follows enter and leave. After a touch it stays true until a press lands
  // outside, which the listener below notices.
  const [isHovered, setIsHovered] = useState(false);
  // Set only for focus that the browser would show, so clicking a button with the mouse doesn't
  // keep the panel open once the pointer leaves. A blur keeps it when the focus moves to another
  // element inside.
  const [isFocusInside, setIsFocusInside] = useState(false);
  const [areViewsOpen, setAreViewsOpen] = useState(false);
  // Reported by the capsule, which owns the editing; this copy only keeps the panel open and marks
  // the button as pressed.
  const [isTyping, setIsTyping] = useState(false);
  // Hovering is left out on purpose of the rule: only an open sheet or typing counts as held and
  // is told to the host.
  const isHeld = areViewsOpen || isTyping;
  const isExpanded = isHovered || isFocusInside || isHeld;
  const readout = useLivePosition(isExpanded, cameraPose, cameraPoseRef);
  // A function and not a value, so that the capsule and the sheet get the pose of the moment they
  // ask and not that of the last render.
  const readCurrentPose = () => cameraPoseRef?.current ?? cameraPose;
  // A null preset isn't in the list and gives -1, which means that none is selected.
  const selected = PRESET_ORDER.indexOf(activePreset as CameraViewPreset);

  useEffect(() => {
    onChromeHoldChange?.(isHeld);
    // Runs on unmount too, so the host isn't left holding its chrome for controls that are gone.
    // When the callback changes, the old one is told false before the new one hears the current
    // state.
    return () => onChromeHoldChange?.(false);
  }, [isHeld, onChromeHoldChange]);

  // A field that goes away while it has the focus never says that it lost it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: fields go as the sheet closes or typing ends
  useEffect(() => {
    // Checks where the focus really is after the sheet or the fields have come or gone. Without
    // it, isFocusInside could stay true and the panel would never fold.
    if (!rootRef.current?.contains(document.activeElement)) setIsFocusInside(false);
  }, [areViewsOpen, isTyping]);

  useEffect(() => {
    // The listener exists only while hovering, so folded controls cost the window nothing.
    if (!isHovered) return;
    const leave = ({ target }: PointerEvent) => {
      // Presses inside the controls must not fold them; everything lies within rootRef, the sheet
      // and the capsule included.
      if (!rootRef.current?.contains(target as Node)) setIsHovered(false);
    };
    // Listens in the capture phase, so a handler further down that stops the event can't hide the
    // press. Removal needs the same flag, or the listener would stay.
    window.addEventListener('pointerdown', leave, true);
    return () => window.removeEventListener('pointerdown', leave, true);
  }, [isHovered]);

  // Closes only the sheet. The panel stays unfolded if the pointer or the focus is still inside.
  useDismiss(rootRef, { isOpen: areViewsOpen, onDismiss: () => setAreViewsOpen(false) });

  // The label names what a press will do, while aria-pressed tells the present state.
  const lockLabel = cameraLocked ? 'Unlock camera' : 'Lock camera';
  const lockTitle = cameraLocked
    ? 'Camera locked: orbit drag disabled. Click to unlock.'
    : 'Lock camera to prevent accidental orbit drag.';

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only notices that somebody is here
    <div
      className="camera-controls"
      data-phone={isPhone || undefined}
      data-testid={testIds.rootTestId}
      onBlur={({ relatedTarget }) => setIsFocusInside(Boolean(rootRef.current?.contains(relatedTarget)))}
      onFocus={({ target }) => setIsFocusInside(target.matches(':focus-visible'))}
      onPointerEnter={() => setIsHovered(true)}
      // A finger leaves whenever it is lifted; what it opened stays until it touches something else.
      onPointerLeave={({ pointerType }) => setIsHovered(pointerType === 'touch')}
      ref={rootRef}
      style={{
        zIndex,
        position: isPhone ? 'fixed' : position,
        top: topInset ?? (isPhone ? '0.7rem' : '0.9rem'),
        translate: `calc(-50% + ${drag.dragOffset.x}px) ${drag.dragOffset.y}px`,
      }}
    >
      <div
        aria-description={PILL_TOOLTIP}
        aria-label="Camera controls"
        className="camera-pill panel"
        data-dragging={drag.isDragging || undefined}
        data-tooltip={drag.isDragging ? undefined : PILL_TOOLTIP}
        onDoubleClick={drag.handleDoubleClick}
        onPointerDown={drag.handlePointerDown}
        onPointerUp={drag.handlePointerUp}
        role="group"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the way in for the keyboard, which can't hover
        tabIndex={0}
      >
        <CameraIcon /> Camera
      </div>
      {isExpanded && (
        <div className="camera-panel panel">
          <CameraButton
            aria-label={lockLabel}
            aria-pressed={cameraLocked}
            className="icon-button"
            onPress={() => onToggleLock?.(!cameraLocked)}
            title={lockTitle}
          >
            <LockIcon isLocked={cameraLocked} />
          </CameraButton>
          <div className="segmented" style={{ '--count': 2, '--selected': selected } as CSSProperties}>
            {selected >= 0 && <span aria-hidden="true" className="segmented-highlight" />}
            <CameraButton
              aria-label="Top view"
              aria-pressed={selected === 0}
              data-testid={testIds.topButtonTestId}
              onPress={() => onPresetSelect?.(CAMERA_VIEW_PRESETS.topDown)}
              title="Top view"
            >
              <TopViewIcon />
            </CameraButton>
            <CameraButton
              aria-label="Side view"
              aria-pressed={selected === 1}
              data-testid={testIds.sideButtonTestId}
              onPress={() => onPresetSelect?.(CAMERA_VIEW_PRESETS.side)}
              title="Side view"
            >
              <SideViewIcon />
            </CameraButton>
          </div>
          <CameraButton
            aria-label="Reset camera"
            className="icon-button"
            data-testid={testIds.resetButtonTestId}
            onPress={() => onPresetReset?.()}
            title="Reset camera"
          >
            <ResetIcon />
          </CameraButton>
          {onViewSelect && (
            <>
              <button
                aria-label="Type camera position"
                aria-pressed={isTyping}
                className="icon-button"
                data-camera-position-button
                onClick={() => capsuleRef.current?.toggleEditing()}
                onPointerDown={(event) => event.preventDefault()}
                title="Type an exact camera position"
                type="button"
              >
                <PositionIcon />
              </button>
              <button
                aria-expanded={areViewsOpen}
                aria-haspopup="dialog"
                aria-label="Camera views"
                className="icon-button"
                onClick={() => setAreViewsOpen(!areViewsOpen)}
                title="Saved camera views"
                type="button"
              >
                <ViewsIcon />
              </button>
            </>
          )}
        </div>
      )}
      {readout && (
        <CameraCoordinateCapsule
          compact={isPhone}
          onEditingChange={setIsTyping}
          onSelectPose={onViewSelect}
          readCurrentPose={readCurrentPose}
          ref={capsuleRef}
          viewPosition={readout}
        />
      )}
      {areViewsOpen && onViewSelect && (
        <CameraViewsSheet onSelectPose={onViewSelect} readCurrentPose={readCurrentPose} />
      )}
    </div>
  );
}
