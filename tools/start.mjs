// `npm start`: prepares the machine, builds what changed and opens Tessel. Arguments are handed to it.
import { ensureNode } from './ensureNode.mjs';

ensureNode();
import('./openTessel.mjs');
