import { useMemo, useRef, useState } from 'react';
import type { ProgramOutputDestination } from '#shared';
import { useExternalStoreSnapshot } from '../../page/externalStoreSnapshot';
import { rememberLast } from '../../page/rememberLast';
import type { DesktopOutputController } from '../controller/desktopOutputController';
import type { DesktopOutputSnapshot } from '../controller/outputState';
import { describeOutputRouting, type OutputRoutingInput } from './outputRoutingModel';

/** Where the program goes, and what the operator may do about it. */
export function useOutputRouting(controller: DesktopOutputController) {
  const { selectOutputDestination, restartOutput, configureDisplayTarget } = controller;
  const [select] = useState(() => {
    const keep = rememberLast((input: OutputRoutingInput) => input);
    return (output: DesktopOutputSnapshot | null) =>
      keep({
        outputStatus: output!.outputStatus,
        outputBusy: output!.outputBusy,
        rendererEligible: output!.rendererEligible,
        performSupported: output!.performSupported,
        nativeOutputDestination: output!.nativeOutputDestination,
        availableDisplays: output!.availableDisplays,
        isShowEnabled: output!.authoritativePerformerAudio.enabled,
      });
  });
  const input = useExternalStoreSnapshot(controller, select);
  const [pendingDestination, setPendingDestination] = useState<ProgramOutputDestination | null>(null);
  const newestRequest = useRef(0);
  const routing = useMemo(
    () => describeOutputRouting(input, pendingDestination),
    [input, pendingDestination],
  );
  const { destinations, activeDestination, confirmed, isPending, canTurnOff } = routing;

  /** Shows at once what was asked for; what came of it, the output's status says. */
  async function request(target: ProgramOutputDestination, change: () => Promise<void>) {
    const own = ++newestRequest.current;
    setPendingDestination(target);
    await Promise.resolve();
    await change().catch(() => {});
    if (own === newestRequest.current) setPendingDestination(null);
  }
  const isOffered = (target: ProgramOutputDestination) =>
    destinations.some(({ name, disabled }) => name === target && !disabled);

  function selectDestination(name: ProgramOutputDestination) {
    if (isPending) return;
    const target = name === activeDestination?.name ? 'off' : name;
    if (target === 'off' ? canTurnOff : isOffered(target))
      void request(target, () => selectOutputDestination(target));
  }

  return {
    ...routing,
    selectDestination,
    turnOff() {
      if (activeDestination) selectDestination(activeDestination.name);
    },
    restartOutput() {
      if (confirmed === 'off' || isPending || !canTurnOff || !isOffered(confirmed)) return;
      void request(confirmed, restartOutput);
    },
    selectDisplay: (value: string) =>
      void configureDisplayTarget(value === '' ? null : Number(value)).catch(() => {}),
  };
}
export type OutputRoutingModel = ReturnType<typeof useOutputRouting>;
