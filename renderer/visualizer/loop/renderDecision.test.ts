import { Group, Scene } from 'three/webgpu';
import { expect, test } from 'vitest';
import {
  canShowIdleLogo,
  isCameraRenderDue,
  isSceneGraphAttached,
  shouldRenderPacedFrame,
} from './renderDecision';

test.each([
  [30, 60, 30],
  [24, 60, 24],
  [60, 60, 60],
  [null, 60, 60],
  [0, 60, 60],
  [60, 24, 24],
])('paced to %s on a display of %d Hz, %d frames a second are drawn', (fps, displayHz, drawn) => {
  const pacing = { nextRenderDueAtMs: Number.NEGATIVE_INFINITY };
  let count = 0;
  for (let tick = 0; tick < displayHz * 10; tick++) {
    const jitterMs = (tick % 3) * 0.2;
    if (shouldRenderPacedFrame(pacing, fps, (tick * 1000) / displayHz + jitterMs)) count += 1;
  }
  expect(count / 10).toBeCloseTo(drawn, 0);
});

test('a camera gesture is drawn 30 times a second, and once more when it ends', () => {
  let lastAtMs = Number.NEGATIVE_INFINITY;
  let drawn = 0;
  for (let nowMs = 0; nowMs < 1000; nowMs += 5) {
    if (!isCameraRenderDue({ version: nowMs, phase: 'change' }, lastAtMs, nowMs)) continue;
    lastAtMs = nowMs;
    drawn += 1;
  }
  expect(drawn).toBeLessThanOrEqual(30);
  expect(isCameraRenderDue({ version: 1, phase: 'end' }, lastAtMs, lastAtMs + 1)).toBe(true);
  expect(isCameraRenderDue(null, Number.NEGATIVE_INFINITY, 0)).toBe(false);
});

test('the idle logo stands for silence only', () => {
  const silence = {
    props: { audioFeatureAuthorityRole: 'local-producer', liveInputUiState: 'idle' },
    hasIdleOverlay: true,
    hasFeatureModel: false,
    status: { isPlaying: false },
  } as const;
  expect(canShowIdleLogo(silence)).toBe(true);
  for (const sound of [
    { hasFeatureModel: true },
    { status: { isPlaying: true } },
    { status: { isLiveInputActive: true } },
    { props: { ...silence.props, liveInputUiState: 'starting' as const } },
    { props: { ...silence.props, audioFeatureAuthorityRole: 'external-consumer' as const } },
    { props: { ...silence.props, presentationEnabled: false } },
  ]) {
    expect(canShowIdleLogo({ ...silence, ...sound })).toBe(false);
  }
});

test('an instrument that is not in the scene is not drawn', () => {
  const scene = new Scene();
  const root = new Group();
  expect(isSceneGraphAttached(root, scene)).toBe(false);
  scene.add(new Group().add(root));
  expect(isSceneGraphAttached(root, scene)).toBe(true);
});
