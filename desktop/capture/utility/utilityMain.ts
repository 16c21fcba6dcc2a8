// The capture utility starts here: the only process that loads the native capture.
import * as native from '@tessel/audio-capture';
import { connectToParent } from '#shell';
import { bindAudioCaptureUtility } from './captureUtility';

bindAudioCaptureUtility({ parent: connectToParent(), native });
