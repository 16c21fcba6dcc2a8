import { expect, test } from 'vitest';
import type { CompleteAudioFeatureModel } from '#engine';
import { createRuntimeDiagnostics } from '../diagnostics/runtimeDiagnostics';
import { createModelFixture } from '../runtime/featureModel.fixture';
import { createFeatureViewResolver, type FeatureSourceStatus } from './featureView';

const current: FeatureSourceStatus = { sourceGeneration: 1, timelineRevision: 0, state: 'ready' };

test.each<[string, FeatureSourceStatus | null, unknown, string]>([
  ['a current model', current, createModelFixture(), 'feature-model'],
  ['a model whose source says nothing of itself', null, createModelFixture(), 'feature-model'],
  ['nothing yet', current, null, 'feature-model-unavailable'],
  ['a revoked source', { ...current, revoked: true }, createModelFixture(), 'source-authority-revoked'],
  [
    'another timeline',
    { ...current, timelineRevision: 1 },
    createModelFixture(),
    'stale-source-model-rejected',
  ],
  ['a damaged model', null, { topology: {}, observation: {} }, 'invalid-feature-model'],
])('%s', (_name, status, model, source) => {
  const runtimeDiagnostics = createRuntimeDiagnostics();
  const { featureFrame } = createFeatureViewResolver().resolve({
    featureRuntime: {
      getStatus: () => status,
      readLatestFeatureModel: () => model as CompleteAudioFeatureModel,
    },
    runtimeDiagnostics,
  });
  expect(featureFrame !== null).toBe(source === 'feature-model');
  expect(runtimeDiagnostics.modalFreshness.frameSemanticSource).toBe(source);
  const isRejected = !source.startsWith('feature-model');
  expect(runtimeDiagnostics.engine.rejectedModelReason).toBe(isRejected ? source : null);
});

test('the view is built anew only when the sound has moved on', () => {
  let model = createModelFixture();
  let status = { ...current };
  const runtimeDiagnostics = createRuntimeDiagnostics();
  const resolver = createFeatureViewResolver();
  const resolve = () =>
    resolver.resolve({
      featureRuntime: { getStatus: () => status, readLatestFeatureModel: () => model },
      runtimeDiagnostics,
    });
  const first = resolve();
  status = { ...status, latestObservationAgeMs: 12 };
  expect(resolve()).toBe(first);
  expect(runtimeDiagnostics.engine.latestObservationAgeMs).toBe(12);
  model = createModelFixture({ frameId: 2, endSample: 1024 });
  expect(resolve()).not.toBe(first);
});
