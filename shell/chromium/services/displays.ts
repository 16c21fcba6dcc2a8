import type { Display, Displays } from '../../contract';
import type { DevToolsSession, ScreenInfo } from '../browser/devToolsConnection';
import { createEvents } from '../events';
import { createWatchedValue } from '../windows/watchedValue';

function readDisplay(screen: ScreenInfo): Display {
  return {
    // Its digits may name more than a number can hold exactly.
    id: Number(BigInt.asUintN(53, BigInt(screen.id))),
    label: screen.label,
    bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
    workArea: {
      x: screen.availLeft,
      y: screen.availTop,
      width: screen.availWidth,
      height: screen.availHeight,
    },
    scaleFactor: screen.devicePixelRatio,
    rotation: screen.orientation.angle,
    internal: screen.isInternal,
  };
}

/** The screens as an open page sees them. */
export function createDisplays(findPage: () => DevToolsSession | undefined): Displays {
  const { events, emit } = createEvents<{ 'displays-changed': [] }>(() => displays.watch());
  const displays = createWatchedValue<readonly Display[]>(
    [],
    async () => {
      const answer = await findPage()?.send('Emulation.getScreenInfos');
      return answer?.screenInfos.map(readDisplay);
    },
    () => emit('displays-changed'),
  );
  return { ...events, getDisplays: displays.get };
}
