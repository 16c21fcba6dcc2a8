import { page, type TakenFrame } from '#shell/page';

let isStill = false;
page.subscribe('still', () => (isStill = true));
let taken: TakenFrame | null = null;
page.subscribe('again', () => taken?.give());

const stageBridge = {
  isStill: () => isStill,
  rendered(frame: number) {
    taken = page.takeFrame(document.querySelector('canvas')!);
    taken.give(frame);
  },
};
export type StageBridge = typeof stageBridge;
page.expose('stageBridge', stageBridge);
