/*
 * Turns the controller's output snapshot into the routing that the show bar draws, along with the
 * actions that change it. The snapshot is cut down to the fields needed here and described
 * together with the destination just asked for. The active entry is then refined by whether it has
 * run since it was chosen, and by whether the show is on air. An action sets the pending
 * destination first, so the routing is described anew at once, and clears it when the controller's
 * promise has settled.
 */
import { useMemo, useRef, useState } from 'react';
import type { ProgramOutputDestination } from '#shared';
import { useExternalStoreSnapshot } from '../../page/externalStoreSnapshot';
import { rememberLast } from '../../page/rememberLast';
import type { DesktopOutputController } from '../controller/desktopOutputController';
import type { DesktopOutputSnapshot } from '../controller/outputState';
import {
  describeOutputRouting,
  describeRestingOutput,
  describeRunningOutput,
  type OutputDestinationEntry,
  type OutputRoutingInput,
} from './outputRoutingModel';
import { useLasting } from './useLasting';

/** Remembers whether the output has run since it was chosen. */
function useRunningOutput(entry: OutputDestinationEntry | null, isChanging: boolean) {
  const runningName = useRef<string | null>(null);
  const { name = null, positionState } = entry ?? {};
  // Once live, the name stays through later states of the same destination. A change under way or
  // another name clears it, so a fresh start isn't described as trouble of a running output.
  if (positionState === 'live') runningName.current = name;
  else if (isChanging || name !== runningName.current) runningName.current = null;
  // The key joins name and state, so a change of either starts the wait again. Without an entry
  // the key is undefined, and nothing lasts.
  const isLasting = useLasting(positionState && `${name}:${positionState}`);
  return entry && runningName.current ? describeRunningOutput(entry, isLasting) : entry;
}

/** Where the program goes, and what the operator may do about it. */
export function useOutputRouting(controller: DesktopOutputController, isOnAir: boolean) {
  const { selectOutputDestination, restartOutput, configureDisplayTarget } = controller;
  // State keeps the first selector for the component's life, so later renders use the same
  // rememberLast wrapper instead of a new one that remembers nothing.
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
  const { destinations, confirmed, isPending, canTurnOff } = routing;
  const runningDestination = useRunningOutput(routing.activeDestination, isPending);
  const describe = (entry: OutputDestinationEntry) => (isOnAir ? entry : describeRestingOutput(entry));
  const activeDestination = runningDestination && describe(runningDestination);

  /** Shows at once what was asked for; what came of it, the output's status says. */
  async function request(target: ProgramOutputDestination, change: () => Promise<void>) {
    // Each request takes the next number. If one holds 1 and another takes 2 before it settles,
    // the first finds 2 at the end and leaves the newer pending destination alone.
    const own = ++newestRequest.current;
    setPendingDestination(target);
    await Promise.resolve();
    // A rejection is swallowed, so the pending destination is cleared after failure just as after
    // success.
    await change().catch(() => {});
    if (own === newestRequest.current) setPendingDestination(null);
  }
  const isOffered = (target: ProgramOutputDestination) =>
    destinations.some(({ name, disabled }) => name === target && !disabled);

  function selectDestination(name: ProgramOutputDestination) {
    if (isPending) return;
    // Choosing the active destination again turns it off. Off needs canTurnOff; another target
    // must be listed and not disabled.
    const target = name === activeDestination?.name ? 'off' : name;
    if (target === 'off' ? canTurnOff : isOffered(target))
      void request(target, () => selectOutputDestination(target));
  }

  return {
    ...routing,
    destinations: destinations.map(describe),
    activeDestination,
    selectDestination,
    // Relies on the toggle in selectDestination: the active name becomes 'off' there, under the
    // same checks.
    turnOff() {
      if (activeDestination) selectDestination(activeDestination.name);
    },
    // The pending destination is the confirmed one, since a restart doesn't change the target.
    // Unless that is 'off', it must still be on offer.
    restartOutput() {
      if (isPending || !canTurnOff || (confirmed !== 'off' && !isOffered(confirmed))) return;
      void request(confirmed, restartOutput);
    },
    selectDisplay: (value: string) =>
      void configureDisplayTarget(value === '' ? null : Number(value)).catch(() => {}),
  };
}
export type OutputRoutingModel = ReturnType<typeof useOutputRouting>;
