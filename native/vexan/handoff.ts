import { createHmac } from 'node:crypto';
import type { MonitorHandoffResult } from './contract';

/** How many pictures of one size are on their way to a consumer at most. */
export const BACKINGS = 3;

/** Where one backing of a generation lies within its transport's folder. */
export const backingName = (imageEpoch: string, index: number) => `${imageEpoch}-${index}`;

/** Shows that the token is known, without telling it. */
export function proveHandoff(token: string, result: Omit<MonitorHandoffResult, 'proof'>): string {
  const { imageEpoch, width, height } = result;
  return createHmac('sha256', token).update(`${imageEpoch} ${width} ${height}`).digest('hex');
}
