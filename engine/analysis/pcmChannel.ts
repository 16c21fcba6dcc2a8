/** The samples of one channel, as they arrive or as the analysis has prepared them. */
export type PcmChannel = Float32Array | Float64Array;

/** Whether a value holds exactly `length` finite samples. */
export function isFinitePcmChannel(channel: unknown, length: number): channel is PcmChannel {
  if (!(channel instanceof Float32Array || channel instanceof Float64Array)) return false;
  if (channel.length !== length) return false;
  for (let index = 0; index < length; index++) if (!Number.isFinite(channel[index])) return false;
  return true;
}
