/*
 * Joins a PCM stream to the acoustics it feeds: an accepted block goes through the preparation of
 * the signal, whose output blocks drive the modal response. The stream decides alone whether a
 * block gets that far, so refused blocks leave the acoustics untouched. A reset replaces the
 * stream's run and the acoustics together, and a reading merges the states of all three.
 */
import type { CavityAcousticScale } from '../acoustics/cavityDefaults';
import type {
  AudioPcmStream,
  AudioPcmStreamStatus,
  PcmBlock,
  PcmStreamConfigurationInput,
} from './audioPcmStream';
import { createAudioPcmStream } from './audioPcmStream';
import type { BroadbandModalResponse, ModalResponseSnapshot, ResponseShell } from './broadbandModalResponse';
import { createBroadbandModalResponse } from './broadbandModalResponse';
import type { PcmAdmissionResult } from './pcmPortMessages';
import type { AcousticDriveStatus, StreamingAcousticDrive } from './streamingAcousticDrive';
import { createStreamingAcousticDrive } from './streamingAcousticDrive';

interface BroadbandAudioOptions {
  readonly configuration: PcmStreamConfigurationInput;
  readonly shells: readonly ResponseShell[];
  readonly exposureSeconds?: number;
  readonly cavityAcousticScale: Partial<CavityAcousticScale>;
}

/** The stream of samples, their preparation and the cavity's answer; none after a break in the stream. */
export interface BroadbandAudioSnapshot extends AudioPcmStreamStatus {
  readonly preparation: AcousticDriveStatus;
  readonly response: ModalResponseSnapshot | null;
}

/** All that one source has set in motion. It moves with every block it accepts, and with nothing else. */
export interface BroadbandAudioState extends Omit<AudioPcmStream, 'accept' | 'reset' | 'read'> {
  accept(block: PcmBlock): PcmAdmissionResult;
  reset(options: BroadbandAudioOptions): void;
  read(): BroadbandAudioSnapshot;
}

/**
 * Gives both stages the same sample rate and channel count, so that what one puts out fits the
 * other.
 */
function acousticState({
  configuration,
  shells,
  exposureSeconds,
  cavityAcousticScale,
}: BroadbandAudioOptions): {
  readonly preparation: StreamingAcousticDrive;
  readonly response: BroadbandModalResponse;
} {
  if (!cavityAcousticScale)
    throw new TypeError('broadband state requires an explicit signal-preparation apparatus');
  const { sampleRate, channelCount } = configuration;
  return {
    preparation: createStreamingAcousticDrive({ sampleRate, channelCount, cavityAcousticScale }),
    response: createBroadbandModalResponse({ shells, sampleRate, channelCount, exposureSeconds }),
  };
}

export function createBroadbandAudioState(options: BroadbandAudioOptions): BroadbandAudioState {
  const stream = createAudioPcmStream(options.configuration);
  // Replaced as a whole on reset. The two functions below look it up at each call, so they follow
  // the replacement without being rebuilt.
  let acoustics = acousticState(options);
  const answer = (blocks: readonly Float64Array[]) => acoustics.response.advance(blocks);
  const process = ({ channels }: PcmBlock) => acoustics.preparation.process(channels, answer);

  return {
    accept: (block) => stream.accept(block, process),
    end: stream.end,
    pause: stream.pause,
    invalidate: stream.invalidate,
    resume: stream.resume,
    reset(next) {
      // The new acoustics are built first and put in place last. If building them or resetting the
      // stream throws, the old acoustics still stand beside the old run.
      const nextAcoustics = acousticState(next);
      stream.reset(next.configuration);
      acoustics = nextAcoustics;
    },
    read() {
      const status = stream.read();
      return {
        ...status,
        preparation: acoustics.preparation.read(),
        // A block that failed may have moved the cavity half-way.
        response: status.phase === 'discontinuous' ? null : acoustics.response.read(),
      };
    },
  };
}
