import type { ImageLease } from './imageLease';
import type { MonitorDelivery } from './monitorDelivery';
import type { MonitorPhase } from './monitorHealth';
import type { PixelSize, ProgramFrameDescriptor } from './programFrame';

/** Where a consumer shows the program, in device pixels. */
export interface MonitorViewport extends PixelSize {
  readonly visible: boolean;
}

/** What a registered consumer wants to be sent. */
export interface MonitorDemand extends MonitorViewport {
  readonly consumerEpoch: string;
}

/** One generation of three equal backings, from the wish for it to its end. */
interface MonitorGenerationSnapshot extends PixelSize {
  readonly id: string;
  readonly handoff: 'reserved' | 'requested' | 'registered';
  readonly retiring: boolean;
  readonly producerDone: boolean;
  readonly imageEpoch: string | null;
  readonly slots: number;
  readonly payloadBytes: number | null;
  readonly reservedPayloadBytes: number;
  readonly allocationBytes: number | null;
}

/** Which picture memory a host holds, and who still reads it. */
export interface MonitorResources {
  readonly generations: readonly MonitorGenerationSnapshot[];
  readonly outstandingReads: number;
  readonly outstandingReadLeases: readonly {
    readonly reservationId: string;
    readonly allocationId: string;
    readonly lease: ImageLease;
    readonly quarantined: boolean;
  }[];
  readonly quarantinedReads: number;
}

/** How the host of a preview or of a Display output fares. */
export interface MonitorState {
  readonly phase: MonitorPhase;
  readonly deliveryEpoch: string;
  /** The producer sends pictures for the current delivery. */
  readonly deliveryActive: boolean;
  readonly error: string | null;
  readonly lastPresentedAt: number | null;
  readonly lastPresentedFrame: MonitorDelivery | null;
  readonly presentedFrameCount: number;
  readonly windowVisible: boolean;
  readonly consumerEpoch: string | null;
  readonly program: ProgramFrameDescriptor | null;
  readonly width: number | null;
  readonly height: number | null;
  readonly resources: MonitorResources;
  readonly nativeTransports: readonly Readonly<Record<string, unknown>>[];
}
