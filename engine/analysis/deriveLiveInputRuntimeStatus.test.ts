/*
 * Checks how session status, interface state and analysis status fold into one live input status,
 * and what a later refresh may carry over. The cases start from one running session and override a
 * few of its fields. Most compare a handful of fields through toMatchObject, which ignores the
 * rest, so a row states just what it is about.
 */
import { describe, expect, test } from 'vitest';
import {
  areLiveInputRuntimeStatusesEqual,
  createAudioSourceSession,
  deriveLiveInputRuntimeStatus,
  normalizeLiveInputRuntimeStatus,
  resolveLiveInputRuntimeStatus,
} from '#engine';

const listening = {
  isLiveInputActive: true,
  sourceSession: { ...createAudioSourceSession(), kind: 'live', phase: 'active', sessionId: 4 },
  liveInputDeviceKind: 'live',
  selectedLiveInputDeviceId: 'a',
  selectedLiveInputDeviceLabel: 'Mic',
} as const;

describe('the phase and the error code', () => {
  // Each row is spread over the base arguments, so a row with its own `status` replaces
  // `listening` whole. The last row therefore has an inactive input without a session, and its
  // failed analysis does not surface as an error.
  test.each([
    [{}, { phase: 'listening', errorCode: 'none' }],
    [{ liveInputUiState: 'starting' }, { phase: 'starting' }],
    [
      { liveInputUiState: 'stopping', liveInputErrorCode: 'device-missing' },
      { phase: 'stopping', errorCode: 'device-missing' },
    ],
    [{ liveInputErrorCode: 'device-missing' }, { phase: 'error', errorCode: 'device-missing' }],
    [
      { liveInputUiState: 'active', featureRuntimeStatus: { latestObservationStale: true } },
      { phase: 'error', errorCode: 'processing-failed', observationAvailable: false },
    ],
    [
      { status: { isLiveInputActive: false }, featureRuntimeStatus: { state: 'failed' } },
      { phase: 'idle', errorCode: 'none' },
    ],
  ])('%j gives %j', (given, expected) => {
    expect(deriveLiveInputRuntimeStatus({ status: listening, ...given })).toMatchObject(expected);
  });
});

test('a refresh of the running input keeps what the picture found out about it', () => {
  const previous = {
    ...deriveLiveInputRuntimeStatus({ status: listening, liveInputUiState: 'active' }),
    observationAvailable: true,
    sourceGeneration: 7,
  };
  // Overrides go into the session status alone; the previous status stays the same for each call.
  const refresh = (status: object) =>
    resolveLiveInputRuntimeStatus({
      status: { ...listening, ...status },
      liveInputUiState: 'active',
      previousRuntimeStatus: previous,
    });
  expect(areLiveInputRuntimeStatusesEqual(refresh({}), previous)).toBe(true);
  const other = { observationAvailable: false, sourceGeneration: null };
  // Another device kind, another session id or an inactive input each end the carry-over, so the 7
  // and the `true` from `previous` are gone.
  expect(refresh({ liveInputDeviceKind: 'system' })).toMatchObject(other);
  expect(refresh({ sourceSession: { ...listening.sourceSession, sessionId: 5 } })).toMatchObject(other);
  expect(refresh({ isLiveInputActive: false })).toMatchObject({ ...other, phase: 'idle' });
});

test('the device kind answers to its older name too', () => {
  expect(normalizeLiveInputRuntimeStatus({ liveInputKind: 'system' })).toMatchObject({
    liveInputDeviceKind: 'system',
    liveInputKind: 'system',
  });
  expect(normalizeLiveInputRuntimeStatus()).toMatchObject({ liveInputDeviceKind: null, liveInputKind: null });
});
