/** What became of a paint that the helper had asked for, with the word that names its counters. */
const TITLES = {
  publishable: 'Publishable',
  duplicate: 'Duplicate',
  'not-fresh': 'NotFresh',
  'missing-handle': 'MissingHandle',
  'missing-texture-info': 'MissingTextureInfo',
  'missing-texture': 'MissingTexture',
} as const;

export type RequestedPaintOutcome = keyof typeof TITLES;
type Title = (typeof TITLES)[RequestedPaintOutcome];
/** A missing handle says the same at any time, so it isn't counted by category. */
type SplitTitle = Exclude<Title, 'MissingHandle'>;

type CountField = `requested${Title}PaintCount`;
type RateField = `requested${Title}PaintFps`;
type TimeField = `lastRequested${Title}PaintAt`;
type StartupCountField = `startupRequested${SplitTitle}PaintCount`;
type SteadyStateCountField = `steadyStateRequested${SplitTitle}PaintCount`;

/** How often each outcome came, how fast, and when last. */
export type RequestedPaintOutcomeState = Record<
  CountField | StartupCountField | SteadyStateCountField,
  number
> &
  Record<RateField | TimeField, number | null>;

/** The fields that count one outcome. */
interface RequestedPaintOutcomeFields {
  readonly outcome: RequestedPaintOutcome;
  readonly count: CountField;
  readonly rate: RateField;
  readonly lastAt: TimeField;
  readonly startupCount: StartupCountField | null;
  readonly steadyStateCount: SteadyStateCountField | null;
}

export const REQUESTED_PAINT_OUTCOMES: readonly RequestedPaintOutcomeFields[] = (
  Object.keys(TITLES) as RequestedPaintOutcome[]
).map((outcome) => {
  const title = TITLES[outcome];
  const split = title === 'MissingHandle' ? null : title;
  return Object.freeze({
    outcome,
    count: `requested${title}PaintCount`,
    rate: `requested${title}PaintFps`,
    lastAt: `lastRequested${title}PaintAt`,
    startupCount: split && `startupRequested${split}PaintCount`,
    steadyStateCount: split && `steadyStateRequested${split}PaintCount`,
  });
});

export const REQUESTED_PAINT_OUTCOME_BY_NAME = Object.freeze(
  Object.fromEntries(REQUESTED_PAINT_OUTCOMES.map((fields) => [fields.outcome, fields])),
) as Readonly<Record<RequestedPaintOutcome, RequestedPaintOutcomeFields>>;

export function createRequestedPaintOutcomeState(): RequestedPaintOutcomeState {
  const state: Record<string, number | null> = {};
  for (const { count, rate, lastAt, startupCount, steadyStateCount } of REQUESTED_PAINT_OUTCOMES) {
    state[count] = 0;
    state[rate] = null;
    state[lastAt] = null;
    if (startupCount) state[startupCount] = 0;
    if (steadyStateCount) state[steadyStateCount] = 0;
  }
  return state as RequestedPaintOutcomeState;
}
