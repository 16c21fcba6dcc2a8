export const UI_INTERACTION_EVENT = '__tessel-ui-interaction';
export const UI_INTERACTION_HOLD_MS = 850;

/** Parts of the interface whose use may slow frames down through no fault of the GPU. */
export const UI_INTERACTION_SOURCES = Object.freeze({ advancedControls: 'advanced-controls' });

export interface UiInteraction {
  readonly source: (typeof UI_INTERACTION_SOURCES)[keyof typeof UI_INTERACTION_SOURCES];
  readonly kind: string;
}

/** Tells every render surface of the page that the operator is at the controls. */
export function dispatchUiInteraction(detail: UiInteraction): void {
  if (typeof window === 'undefined') return;
  window.dispatchEvent(new CustomEvent(UI_INTERACTION_EVENT, { detail }));
}
