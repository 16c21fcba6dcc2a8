import type { SupportReportKind } from '#shared';

/** Opens the report from anywhere in the page; its detail may name a kind. */
export const SUPPORT_OPEN_EVENT = 'tessel:desktop-support-open';

export type SupportOpenEvent = CustomEvent<{ readonly kind?: SupportReportKind } | null>;

export function openSupportReport(): void {
  window.dispatchEvent(new CustomEvent(SUPPORT_OPEN_EVENT));
}
