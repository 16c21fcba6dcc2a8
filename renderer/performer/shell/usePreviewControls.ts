import { useEffect, useRef, useState } from 'react';
import type { ControlValues } from '#engine';
import { useControlsContext } from '../../state/controlsContext';
import { diffControlValues, touchesStructuralControls } from '../controller/controlsForwarding';

/** The operator's own preview is never audited: that is the stage's picture to prove. */
const selectPreviewControls = (controls: Readonly<ControlValues>): ControlValues => ({
  ...controls,
  auditEnabled: false,
});

/** The controls as a local preview follows them: most changes reach it without a render. */
export function usePreviewControls() {
  const store = useControlsContext();
  const controlsRef = useRef<ControlValues>(null!);
  controlsRef.current ??= selectPreviewControls(store.getSnapshot().controlsState);
  const liveControlSignalRef = useRef({ version: 0 });
  const [structuralControlVersion, setStructuralControlVersion] = useState(1);
  useEffect(() => {
    const follow = () => {
      const next = selectPreviewControls(store.getSnapshot().controlsState);
      const delta = diffControlValues(controlsRef.current, next);
      if (!delta) return;
      controlsRef.current = next;
      if (touchesStructuralControls(delta)) setStructuralControlVersion((version) => version + 1);
      else liveControlSignalRef.current = { version: liveControlSignalRef.current.version + 1 };
    };
    follow();
    return store.subscribe(follow);
  }, [store]);
  return { controlsRef, liveControlSignalRef, structuralControlVersion };
}
