import { page } from '#shell/page';

let isStill = false;
page.subscribe('still', () => (isStill = true));

const stageBridge = {
  isStill: () => isStill,
  rendered: (frame: number) => page.takeFrame(document.querySelector('canvas')!).give(frame),
};
export type StageBridge = typeof stageBridge;
page.expose('stageBridge', stageBridge);
