import { page } from '#shell/page';
import { createProgramMonitorConsumer } from '../../desktop/bridges/monitor/programMonitorConsumer';

const programMonitor = createProgramMonitorConsumer({ page });
export type BarsBridge = { readonly programMonitor: typeof programMonitor };
page.expose('bars', { programMonitor });
