const isDate = (date: Date) => !Number.isNaN(date.getTime());

/** A calendar date in words. It means the same day everywhere, so no time zone may move it. */
export function formatLegalEffectiveDate(value: unknown): string | null {
  if (typeof value !== 'string' || !value) return null;
  const date = new Date(`${value}T00:00:00Z`);
  return isDate(date)
    ? new Intl.DateTimeFormat(undefined, { dateStyle: 'long', timeZone: 'UTC' }).format(date)
    : value;
}

export function formatLegalAcceptedAt(value: unknown): string | null {
  if (typeof value !== 'string' || !value) return null;
  const date = new Date(value);
  return isDate(date)
    ? new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' }).format(date)
    : value;
}
