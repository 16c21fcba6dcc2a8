// One request to the system's credential store, in a process of its own: such a call may hang, or crash.
import * as keyring from '@napi-rs/keyring';
import { isRecord } from '#engine';
import { connectToParent } from '#shell';
import { performDesktopUpdateCredentialOperation } from './credentialOperation';

const parent = connectToParent();
parent.once('message', ({ data: request }) => {
  parent.once('message', ({ data }) => process.exit(isRecord(data) && data.operation === 'close' ? 0 : 1));
  try {
    parent.postMessage({ ok: true, value: performDesktopUpdateCredentialOperation(request, { keyring }) });
  } catch {
    parent.postMessage({ ok: false });
  }
});
