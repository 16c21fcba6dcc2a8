// Every process of the application begins here. Each has a table of contents of its own, which says what is built, in
// which order, and how it ends; no process loads another one's.
import { isOutputHelperMode } from '#shared';

if (isOutputHelperMode(process)) await import('./output/helper/helperProcess');
else await import('./mainProcess');
