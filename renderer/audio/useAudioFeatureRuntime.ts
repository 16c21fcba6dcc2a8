/*
 * Keeps the audio session's feature runtime in step with a mounted component and offers its latest
 * result to a structure export. A local producer configures the runtime from the controls,
 * prepares its basis and follows control changes; under another role the hook only passes the role
 * on and withdraws the sample reader. The controls come through a ref, so a change to them causes
 * no render: it reaches the runtime by the change event or by a new configuration version.
 */
import { useCallback, useEffect, useLayoutEffect } from 'react';
import {
  AUDIO_FEATURE_AUTHORITY_ROLES,
  type AudioFeatureAuthorityRole,
  CAVITY_ACOUSTIC_DEFAULTS,
  type ControlValues,
  createRendererFeatureFrame,
  type RendererFeatureFrame,
  SIMULATION_DEFAULTS,
} from '#engine';
import { readAuditSettings } from '../state/auditSettings';
import { subscribeControlsChange } from '../state/controlsEvents';
import { getAudioSession } from './getAudioSession';

/** What the structure export sends of one moment: the sound's structure, and how it is coloured. */
interface StructureExportSample {
  readonly featureFrame: RendererFeatureFrame;
  readonly materialControls: {
    readonly colorMode: ControlValues['colorMode'] | undefined;
    readonly volumeColorRgb: string | undefined;
    readonly surfaceColorRgb: string | undefined;
    readonly spectralChroma: number | undefined;
  };
}
/**
 * Gives null as long as no feature frame can be made from the latest model.
 */
export type StructureExportSampleReader = () => StructureExportSample | null;

type Controls = Partial<ControlValues>;

/** The analysis that the controls ask for. */
const buildFeatureRuntimeSettings = (controls: Controls | null | undefined) => ({
  radius: SIMULATION_DEFAULTS.radius,
  cavityAcousticScale: CAVITY_ACOUSTIC_DEFAULTS,
  boundaryMode: controls?.boundaryMode ?? SIMULATION_DEFAULTS.boundaryMode,
  cavityGeometry: controls?.cavityGeometry ?? SIMULATION_DEFAULTS.cavityGeometry,
  auditSettings: readAuditSettings(controls ?? {}),
});

/** Keeps the page's analysis as its controls and its role say, and lends its results to the structure export. */
export function useAudioFeatureRuntime({
  controlsRef,
  authorityRole = AUDIO_FEATURE_AUTHORITY_ROLES.localProducer,
  configurationVersion = 0,
  registerStructureExportSampleReader = null,
  audioSession = getAudioSession(),
}: {
  readonly controlsRef: { readonly current: Controls | null | undefined };
  readonly authorityRole?: AudioFeatureAuthorityRole;
  /** Every change configures the analysis anew. */
  readonly configurationVersion?: number;
  readonly registerStructureExportSampleReader?:
    | ((reader: StructureExportSampleReader | null) => void)
    | null;
  /**
   * The default is evaluated at every render that passes no session; a session with another
   * runtime makes all the effects below run again.
   */
  readonly audioSession?: ReturnType<typeof getAudioSession>;
}) {
  const { featureRuntime } = audioSession;
  const isProducer = authorityRole === AUDIO_FEATURE_AUTHORITY_ROLES.localProducer;

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new version asks for nothing but this
  useLayoutEffect(() => {
    // The basis comes last, so that it is prepared under the settings and the role given just
    // before. Being a layout effect, this runs ahead of the passive effects of the same commit:
    // the runtime is configured before the subscription and the reader are set up.
    if (isProducer) featureRuntime.configure(buildFeatureRuntimeSettings(controlsRef.current));
    featureRuntime.setAuthorityRole(authorityRole);
    if (isProducer) featureRuntime.prepareBasis();
  }, [featureRuntime, authorityRole, isProducer, configurationVersion, controlsRef]);

  useEffect(() => {
    if (!isProducer) return;
    // An event without a detail falls back to the controls in the ref. What the subscription
    // returns is React's cleanup for this effect.
    return subscribeControlsChange(({ detail }) =>
      featureRuntime.configure(buildFeatureRuntimeSettings(detail ?? controlsRef.current)),
    );
  }, [featureRuntime, isProducer, controlsRef]);

  const readSample = useCallback<StructureExportSampleReader>(() => {
    const featureFrame = createRendererFeatureFrame(featureRuntime.readLatestFeatureModel());
    const { colorMode, volumeColor, surfaceColor, spectralChroma } = controlsRef.current ?? {};
    // Without a frame there is no sample at all; without controls there is one, with its four
    // colour fields undefined.
    return (
      featureFrame && {
        featureFrame,
        materialControls: {
          colorMode,
          volumeColorRgb: volumeColor,
          surfaceColorRgb: surfaceColor,
          spectralChroma,
        },
      }
    );
  }, [featureRuntime, controlsRef]);

  useEffect(() => {
    // The reader stays the same function while the runtime and the ref do, so renders alone do not
    // register it again. The cleanup withdraws it before each new registration and at the unmount.
    registerStructureExportSampleReader?.(isProducer ? readSample : null);
    return () => registerStructureExportSampleReader?.(null);
  }, [registerStructureExportSampleReader, isProducer, readSample]);

  return featureRuntime;
}
