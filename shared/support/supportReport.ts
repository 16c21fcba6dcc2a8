/*
 * Defines what a support report may contain and turns unknown input into a report that keeps the
 * limits, or into a refusal with a message. Size, kind, category and description can cause a
 * refusal, in that order. The optional parts never do: unusable ones become null and long notes
 * are cut. The lists of names serve both as types and as the values that are accepted at run time.
 */
import { isRecord } from '#engine';
import { byteLength, jsonByteLength, trimToMaxBytes } from './textBytes';

export const SUPPORT_APP_MODES = ['listener', 'performer'] as const;
export const SUPPORT_REPORT_KINDS = ['bug', 'feedback'] as const;
/** In the order in which people are offered them. */
export const SUPPORT_REPORT_CATEGORIES = [
  'startup',
  'rendering',
  'output',
  'update',
  'audio-input',
  'performance',
  'other',
] as const;

export type SupportAppMode = (typeof SUPPORT_APP_MODES)[number];
export type SupportReportKind = (typeof SUPPORT_REPORT_KINDS)[number];
export type SupportReportCategory = (typeof SUPPORT_REPORT_CATEGORIES)[number];

/** All in bytes of UTF-8. */
export const SUPPORT_REPORT_LIMITS = {
  /** A whole request as JSON. */
  ipcEnvelopeBytes: 12_288,
  /** What leaves the machine as JSON, diagnostics included. */
  enrichedPayloadBytes: 49_152,
  descriptionMinBytes: 10,
  descriptionMaxBytes: 4000,
  reproductionNotesMaxBytes: 4000,
} as const;

/** How smoothly the main window has drawn lately. */
export interface RendererFramePerformance {
  readonly capturedAtUnixMs: number | null;
  readonly sampleCount: number | null;
  readonly p50Ms: number | null;
  readonly p95Ms: number | null;
  readonly p99Ms: number | null;
  readonly overBudgetCount: number | null;
  readonly budgetMs: number | null;
  readonly longFrameCount: number | null;
  readonly maxLongFrameMs: number | null;
}

/** What only the page knows about the moment of a report. */
export interface SupportReporterContext {
  readonly activeMode: SupportAppMode | null;
  readonly rendererPerformance: RendererFramePerformance | null;
}

/** A report as somebody has written it. */
export interface SupportReportInput {
  /**
   * Only the description is required by type. The validator takes unknown input all the same and
   * relies on none of these types.
   */
  readonly kind?: SupportReportKind;
  readonly category?: SupportReportCategory;
  readonly description: string;
  readonly reproductionNotes?: string;
  readonly sentryEventId?: string;
  readonly reporterContext?: SupportReporterContext;
}

/** A report that keeps all limits. */
interface ValidSupportReport {
  /**
   * Every field is present here, with null for what is missing or doesn't belong to the kind.
   */
  readonly kind: SupportReportKind;
  readonly category: SupportReportCategory | null;
  readonly description: string;
  readonly reproductionNotes: string | null;
  readonly sentryEventId: string | null;
  readonly reporterContext: SupportReporterContext;
}

type SupportReportValidation =
  | { readonly ok: true; readonly value: ValidSupportReport }
  | { readonly ok: false; readonly status: 'invalid'; readonly message: string };

/**
 * Anything but a string becomes empty text, so a wrong type is treated like a missing value.
 */
const trimmedText = (value: unknown) => (typeof value === 'string' ? value.trim() : '');

/**
 * Matches exactly, capitals included: 'Output' isn't 'output'. The result comes from the list,
 * which gives it the narrow type without a cast.
 */
function oneOf<Name extends string>(names: readonly Name[], value: string): Name | null {
  return names.find((name) => name === value) ?? null;
}

/**
 * Accepts 16 to 64 hexadecimal digits or hyphens after trimming and lowering the case.
 * 'ABCDEF-0123456789' has 17 and passes; a bad id gives null and doesn't invalidate the report.
 */
export function normalizeSupportCrashEventId(value: unknown): string | null {
  const id = trimmedText(value).toLowerCase();
  return /^[\da-f-]{16,64}$/.test(id) ? id : null;
}

/** The figures in the order in which a server reads them, and how large each may be. */
const PERFORMANCE_LIMITS: Readonly<Record<keyof RendererFramePerformance, number>> = {
  capturedAtUnixMs: Number.MAX_SAFE_INTEGER,
  sampleCount: 1e7,
  p50Ms: 1e7,
  p95Ms: 1e7,
  p99Ms: 1e7,
  overBudgetCount: 1e7,
  budgetMs: 1e7,
  longFrameCount: 1e7,
  maxLongFrameMs: 1e7,
};

/**
 * Goes through the table of limits, not the input, so unknown fields are dropped and the order is
 * fixed. An empty object gives every figure as null, while a value that is no object gives null as
 * a whole.
 */
export function normalizeRendererPerformance(value: unknown): RendererFramePerformance | null {
  if (typeof value !== 'object' || value === null) return null;
  return Object.fromEntries(
    Object.entries(PERFORMANCE_LIMITS).map(([name, most]) => {
      // A string such as '16' isn't converted and gives null, as does -1. A figure that is too
      // large is capped instead: 1e9 becomes 1e7.
      const figure: unknown = value[name as keyof typeof value];
      return [
        name,
        Number.isFinite(figure) && (figure as number) >= 0 ? Math.min(figure as number, most) : null,
      ];
    }),
  ) as unknown as RendererFramePerformance;
}

/**
 * Accepts anything and always returns both fields, so callers needn't check the context first.
 */
export function normalizeSupportReporterContext(value: unknown): SupportReporterContext {
  const { activeMode, rendererPerformance } = isRecord(value) ? value : {};
  return {
    activeMode: oneOf(SUPPORT_APP_MODES, trimmedText(activeMode)),
    rendererPerformance: normalizeRendererPerformance(rendererPerformance),
  };
}

export function validateSupportReportInput(input: unknown): SupportReportValidation {
  const refuse = (message: string) => ({ ok: false, status: 'invalid', message }) as const;
  const limits = SUPPORT_REPORT_LIMITS;
  // The size is tested before any field is read, and covers unknown fields as well. Exactly 12,288
  // bytes still pass.
  if (jsonByteLength(input) > limits.ipcEnvelopeBytes) return refuse('Report payload is too large.');
  if (!isRecord(input)) return refuse('Report payload is invalid.');

  // A missing, blank or non-string kind counts as 'bug'; only other text that isn't in the list is
  // refused.
  const kind = oneOf(SUPPORT_REPORT_KINDS, trimmedText(input.kind) || 'bug');
  if (!kind) return refuse('Report kind is invalid.');
  const isBug = kind === 'bug';
  // Feedback gets null here whatever it says, so only a bug can fail for its category.
  const category = isBug ? oneOf(SUPPORT_REPORT_CATEGORIES, trimmedText(input.category)) : null;
  if (isBug && !category) return refuse('Report category is invalid.');
  const description = trimmedText(input.description);
  // Measured after trimming and in bytes, not characters: five é make ten bytes and are enough.
  if (byteLength(description) < limits.descriptionMinBytes)
    return refuse('Report description must be between 10 and 4000 bytes.');

  // A description that is too long is cut, not refused. Notes are kept for bugs only, and the ||
  // turns both false and empty text into null. The event id and the context are kept for either
  // kind.
  return {
    ok: true,
    value: {
      kind,
      category,
      description: trimToMaxBytes(description, limits.descriptionMaxBytes),
      reproductionNotes:
        (isBug && trimToMaxBytes(trimmedText(input.reproductionNotes), limits.reproductionNotesMaxBytes)) ||
        null,
      sentryEventId: normalizeSupportCrashEventId(input.sentryEventId),
      reporterContext: normalizeSupportReporterContext(input.reporterContext),
    },
  };
}
