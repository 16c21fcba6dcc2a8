import { isRecord } from '../contracts/fieldChecks';
import { clamp } from '../numbers/clamp';
import {
  normalizePerformanceTargetFps,
  normalizePersistedPerformanceProfile,
} from '../render/performanceProfile';
import { normalizeLiveInputAcousticIntent } from '../sources/liveInputKinds';
import { table } from '../table';
import { BEAT_DEFAULTS } from './defaults';
import { normalizeVisualizationMethod } from './visualizationMethod';

// Settings outlive the versions that wrote them. Every older form is brought forward here and nowhere else;
// keys that no control has any more may stay in the result, where nothing reads them.

type ControlMap = Record<string, unknown>;
const has = Object.hasOwn;

/** A step that changes a copy of a flat map of controls, and passes on whatever isn't one. */
function migration(change: (controls: ControlMap, stored: Readonly<ControlMap>) => void) {
  return (stored: unknown): unknown => {
    if (!isRecord(stored)) return stored;
    const controls = { ...stored };
    change(controls, stored);
    return controls;
  };
}

/** Beat pulses once moved the scene; their strength lives on as the amount of rotation. */
export const migrateLegacyMotionControls = migration((controls, stored) => {
  const { rotationAudioAmount, beatSensitivity, pulseEnabled } = stored;
  const known = has(stored, 'motionAmount') || typeof rotationAudioAmount === 'number';
  if (!has(stored, 'motionAmount')) {
    if (typeof rotationAudioAmount === 'number') controls.motionAmount = clamp(rotationAudioAmount, 0, 3);
    else if (typeof beatSensitivity === 'number') {
      controls.motionAmount = clamp(beatSensitivity / BEAT_DEFAULTS.beatSensitivity, 0, 3);
    }
  }
  if (pulseEnabled === false && !known) controls.motionAmount = 0;
});

export const migrateLegacyQualityControls = migration((controls) => {
  if (has(controls, 'renderQualityPreset')) {
    controls.renderQualityPreset = normalizePersistedPerformanceProfile(controls.renderQualityPreset);
  }
  const { customTargetFps, customFrameBudgetFps, customPerformanceTargetFps } = controls;
  const targetFps = [customTargetFps, customFrameBudgetFps, customPerformanceTargetFps].find(
    (value) => typeof value === 'number',
  );
  if (targetFps !== undefined) controls.customTargetFps = normalizePerformanceTargetFps(targetFps);
  delete controls.customFrameBudgetFps;
  delete controls.customPerformanceTargetFps;
});

const migrateLegacyAcousticIntent = migration((controls) => {
  if (!has(controls, 'liveInputAcousticIntent') && typeof controls.liveInputProfile === 'string') {
    controls.liveInputAcousticIntent = normalizeLiveInputAcousticIntent(controls.liveInputProfile);
  }
});

const removeRetiredControlKeys = migration((controls) => {
  delete controls.zeroPointPrecision;
  delete controls.carrierCoreFwhmWorld;
  delete controls.contourSharpness;
});

const migrateLegacyColorMode = migration((controls) => {
  if (controls.colorMode === 'chromesthesia') controls.colorMode = 'spectral';
});

const normalizeStoredVisualizationMethod = migration((controls) => {
  if (has(controls, 'visualizationMethod')) {
    controls.visualizationMethod = normalizeVisualizationMethod(controls.visualizationMethod);
  }
});

/** Brings a flat map of controls, whatever version wrote it, into the words of today. */
export function migrateLegacyControls(stored: unknown): unknown {
  return [
    migrateLegacyMotionControls,
    migrateLegacyQualityControls,
    migrateLegacyAcousticIntent,
    removeRetiredControlKeys,
    migrateLegacyColorMode,
    normalizeStoredVisualizationMethod,
  ].reduce((controls, migrate) => migrate(controls), stored);
}

/** What bloom was set to when a record of versions 2 to 5 doesn't say. */
const OLDER_BLOOM = { bloomStrength: 1.05, bloomRadius: 0.18, bloomThreshold: 0.25 };

/** Folds the retired response bias, which weakened bloom behind the scenes, into the three bloom controls. */
export function migrateLegacyBloomControls(stored: unknown): unknown {
  if (!isRecord(stored)) return stored;
  const biased = has(stored, 'bloomResponseBias');
  const folded = (Object.keys(OLDER_BLOOM) as (keyof typeof OLDER_BLOOM)[]).filter(
    (key) => biased || has(stored, key),
  );
  if (folded.length === 0) return stored;
  const read = (value: unknown, fallback: number) => (Number.isFinite(value) ? (value as number) : fallback);
  const bias = Math.max(0, read(stored.bloomResponseBias, 1));
  const fold = {
    bloomStrength: (strength: number) => Math.max(0, strength * (1 - 0.2 * bias)),
    bloomRadius: (radius: number) => Math.max(0, radius * (1 - 0.16 * bias)),
    bloomThreshold: (threshold: number) => Math.min(1, threshold + 0.1 * bias),
  };
  const controls: ControlMap = { ...stored };
  for (const key of folded) controls[key] = fold[key](read(stored[key], OLDER_BLOOM[key]));
  delete controls.bloomResponseBias;
  return controls;
}

/** For records of versions 2 to 5. */
export function migrateVersionedLegacyControls(stored: unknown): unknown {
  return migrateLegacyBloomControls(migrateLegacyControls(stored));
}

export function isLegacyControlsVersion(version: unknown): boolean {
  return version === 2 || version === 3 || version === 4 || version === 5;
}

/** Defaults that unversioned records hold without anyone having chosen them. */
export const LEGACY_BLOOM_DEFAULTS = table({ bloomStrength: 1.02, bloomRadius: 0.04, bloomThreshold: 0.08 });

export function isLegacyBloomDefaultValue(key: string, value: unknown): boolean {
  return has(LEGACY_BLOOM_DEFAULTS, key) && Object.is(LEGACY_BLOOM_DEFAULTS[key as 'bloomStrength'], value);
}
