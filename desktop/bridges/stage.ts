// The output-stage page's bridge, as the global `desktopApi`.
import { page } from '#shell/page';
import { createStagePageBridge } from './stagePageBridge';

page.expose('desktopApi', { ...createStagePageBridge(page) });
