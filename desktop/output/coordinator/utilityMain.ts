// The coordinator in a process of its own starts here.
import { connectToParent } from '#shell';
import { createOutputCoordinatorUtilityRuntime } from './coordinatorUtility';

createOutputCoordinatorUtilityRuntime({ parentPort: connectToParent() });
