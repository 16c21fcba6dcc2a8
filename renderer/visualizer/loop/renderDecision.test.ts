/*
 * Checks two yes-or-no decisions of the loop: whether the idle logo may show, and whether an
 * object hangs in the scene. The first test starts from a state in which the logo shows and breaks
 * one condition at a time, so each entry has to be enough to hide it.
 */
import { Group, Scene } from 'three/webgpu';
import { expect, test } from 'vitest';
import { canShowIdleLogo, isSceneGraphAttached } from './renderDecision';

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
  // The root sits two levels down, so the answer takes a walk through its parents.
  scene.add(new Group().add(root));
  expect(isSceneGraphAttached(root, scene)).toBe(true);
});
