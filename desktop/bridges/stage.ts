// The output-stage page's bridge, as the global `desktopApi`.
import type { StagePageApi } from '#shared';
import { page } from '#shell/page';
import { createAudioCapturePageBridge } from './audioCaptureBridge';
import { relayCrashReports } from './relayCrashReports';
import { createStagePageBridge } from './stagePageBridge';

relayCrashReports(page);
page.expose('desktopApi', {
  ...createStagePageBridge(page),
  audioCapture: createAudioCapturePageBridge(page),
} satisfies StagePageApi);
