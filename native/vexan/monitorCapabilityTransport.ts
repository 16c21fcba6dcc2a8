import { randomBytes, timingSafeEqual } from 'node:crypto';
import { statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import {
  createPictureFolder,
  explainPictureFault,
  removePicture,
  removePictureFolder,
} from '@tessel/pictures';
import type { MonitorBacking, MonitorCapabilityTransport, MonitorHandoffResult } from './contract';
import { BACKINGS, backingName, proveHandoff } from './handoff';

/**
 * A folder in which a producer lays its pictures for this process. Whoever writes there must know the token, and
 * whoever knows it finds it there again: both ends ask.
 */
export function createMonitorCapabilityTransport(_options: {
  readonly helperPid: number;
}): MonitorCapabilityTransport {
  const channel = createPictureFolder();
  const token = randomBytes(32).toString('hex');
  try {
    writeFileSync(join(channel, 'token'), token, { mode: 0o600 });
  } catch (error) {
    removePictureFolder(channel);
    throw explainPictureFault(error);
  }
  const backings = new Map<string, MonitorBacking>();

  return {
    channel,
    token,
    adopt(result) {
      const handoff = result as MonitorHandoffResult;
      const expected = Buffer.from(proveHandoff(token, handoff));
      const given = Buffer.from(String(handoff.proof));
      if (given.length !== expected.length || !timingSafeEqual(given, expected))
        throw new Error('These pictures come from somebody else.');
      const { imageEpoch, width, height } = handoff;
      return Array.from({ length: BACKINGS }, (_, index) => {
        const nativeId = backingName(imageEpoch, index);
        const path = join(channel, nativeId);
        const backing: MonitorBacking = {
          allocationId: String(index + 1),
          nativeId,
          width,
          height,
          allocationBytes: statSync(path).size,
          handle: Buffer.from(path),
        };
        backings.set(nativeId, backing);
        return backing;
      });
    },
    release(nativeId) {
      if (backings.delete(nativeId)) removePicture(join(channel, nativeId));
    },
    close() {
      backings.clear();
      removePictureFolder(channel);
    },
    getStats: () => ({
      backings: backings.size,
      allocationBytes: [...backings.values()].reduce((sum, { allocationBytes }) => sum + allocationBytes!, 0),
    }),
  };
}
