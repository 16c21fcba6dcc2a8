/** What changes with every frame, by the ends of its name. A rate that is aimed at is a setting. */
const FIGURE = /(?:Counts?|(?<!arget)Fps|At|Ms|Ns|Sequence|Timestamp|Stats|Frame)$/;

/** Two statuses of the output, or of its stage, with the same text differ in figures alone: the later one is no news. */
export function buildOutputStatusSignature(status: object | null | undefined): string {
  return JSON.stringify(status ?? null, (field, value) => {
    // People watch what the export has sent.
    if (field === 'structureExport') return JSON.stringify(value);
    return FIGURE.test(field) ? undefined : value;
  });
}
