import type { ParentConnection } from '../../api';

export function connectToParent(): ParentConnection {
  throw new Error('Utilities can not be started yet.');
}
