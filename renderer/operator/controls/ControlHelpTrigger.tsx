import { useCallback, useRef } from 'react';
import { HelpIcon } from './icons';
import type { PanelControl } from './panelModel';
import type { ControlHelpWiring } from './useControlHelp';

/** The small button beside a control's label that explains it. */
export function ControlHelpTrigger({ control, help }: { control: PanelControl; help: ControlHelpWiring }) {
  const { key, label, title } = control;
  const { registerTrigger } = help;
  const wasOpenAtPress = useRef(false);
  const register = useCallback(
    (element: HTMLButtonElement | null) => registerTrigger(key, element),
    [registerTrigger, key],
  );
  if (!title) return null;
  const isOpen = help.activeKey === key;
  return (
    <button
      aria-describedby={isOpen ? help.tooltipId : undefined}
      aria-expanded={isOpen}
      aria-label={`Show help for ${label}`}
      className="control-help"
      onBlur={help.onBlur}
      onClick={(event) => {
        // A press focuses the button first, which opens the tooltip: what counts is how it stood before.
        if (event.detail === 0 || wasOpenAtPress.current || !isOpen) help.onPress(key);
      }}
      onFocus={() => help.onFocus(key)}
      onPointerDown={() => {
        wasOpenAtPress.current = isOpen;
      }}
      onPointerEnter={() => help.onPointerEnter(key)}
      onPointerLeave={help.onPointerLeave}
      ref={register}
      type="button"
    >
      <HelpIcon />
    </button>
  );
}
