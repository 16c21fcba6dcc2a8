export const formatPresetCount = (count: number) => (count === 1 ? '1 preset' : `${count} presets`);

/** The day a preset was saved, short and in the reader's own way; empty when nobody knows. */
export function formatPresetDate(createdAt: number | undefined): string {
  if (createdAt === undefined || !Number.isFinite(createdAt) || createdAt <= 0) return '';
  try {
    return new Intl.DateTimeFormat(undefined, { month: 'short', day: 'numeric' }).format(createdAt);
  } catch {
    return '';
  }
}
