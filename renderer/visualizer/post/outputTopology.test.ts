import { expect, test } from 'vitest';
import { applyOutputTopology, readSmaaActive, readTemporalHistoryState } from './outputTopology';
import type { OutputTopology, PostNodes, PostPipeline } from './postNodes';
import {
  advanceTemporalHistoryBlend,
  cutTemporalHistory,
  finalizeVisualIdle,
  resumeFromVisualIdle,
} from './temporalHistory';

const pipeline: PostPipeline = { render: () => {}, dispose: () => {} };

function fixture({ traa = true, carrierTruthEnabled = false } = {}) {
  const composed: OutputTopology[] = [];
  const postNodes = {
    traaNode: traa ? { dispose: () => {} } : null,
    smaaNode: null,
    carrierTruthEnabled,
    temporalHistoryBlendUniform: { value: 1 },
    temporalHistoryCutFramesRemaining: 0,
    composeOutput: (topology: OutputTopology) => composed.push(topology),
    __tesselOutputTopologyKey: '',
    __tesselOutputTopologyTemporalEnabled: traa,
    __tesselOutputTopologySmaaEnabled: true,
  } as unknown as PostNodes;
  return { postNodes, composed };
}

test('a topology is composed once, and never with anti-aliasing that it cannot have', () => {
  const { postNodes, composed } = fixture();
  const transparent = {
    outputMode: 'transparent',
    smaaEnabled: true,
    temporalHistoryEnabled: false,
  } as const;
  expect(applyOutputTopology(pipeline, postNodes, transparent)).toBe(true);
  expect(applyOutputTopology(pipeline, postNodes, transparent)).toBe(false);
  expect(composed).toEqual([
    { outputMode: 'transparent', smaaEnabled: false, temporalHistoryEnabled: false },
  ]);
  expect(postNodes.__tesselOutputTopologyKey).toBe('transparent:0:0');
  expect(readTemporalHistoryState(postNodes)).toBe(false);

  const truth = fixture({ traa: false, carrierTruthEnabled: true });
  applyOutputTopology(pipeline, truth.postNodes, { outputMode: 'opaque', temporalHistoryEnabled: true });
  expect(truth.composed).toEqual([
    { outputMode: 'opaque', smaaEnabled: false, temporalHistoryEnabled: false },
  ]);
  expect(truth.postNodes.__tesselOutputTopologyKey).toBe('carrier-truth:opaque');
  expect(readSmaaActive(truth.postNodes)).toBe(false);
  expect(applyOutputTopology(null, truth.postNodes, { outputMode: 'opaque' })).toBe(false);
});

test('a cut of n frames draws n frames without history', () => {
  const { postNodes } = fixture();
  const drawn = () => {
    const { value } = postNodes.temporalHistoryBlendUniform;
    advanceTemporalHistoryBlend(postNodes);
    return value;
  };
  cutTemporalHistory(postNodes, 2);
  cutTemporalHistory(postNodes, 1);
  expect([drawn(), drawn(), drawn()]).toEqual([0, 0, 1]);

  finalizeVisualIdle(postNodes);
  expect([drawn(), drawn(), drawn(), drawn()]).toEqual([0, 0, 0, 0]);
  expect([resumeFromVisualIdle(postNodes), resumeFromVisualIdle(postNodes)]).toEqual([true, false]);
  expect([drawn(), drawn(), drawn()]).toEqual([0, 0, 1]);

  expect(cutTemporalHistory(fixture({ traa: false }).postNodes, 2)).toBe(false);
});
