import type { MidiLearnTargetDefinition } from '#shared';

/** Where a term of the search was found; the lower, the nearer to what was meant. */
const LEARN_TARGET_SEARCH_RANKS = Object.freeze({
  labelPrefix: 0,
  labelWordPrefix: 1,
  label: 2,
  key: 3,
  group: 4,
  description: 5,
});

/** A target that fits the search, and which part of its label to mark. */
export interface LearnTargetMatch {
  readonly definition: MidiLearnTargetDefinition;
  readonly rank: number;
  readonly highlight: { readonly start: number; readonly length: number } | null;
}

function rankTerm(term: string, { key, label, group, title }: MidiLearnTargetDefinition): number {
  const ranks = LEARN_TARGET_SEARCH_RANKS;
  const name = (label || key || '').toLowerCase();
  if (name.startsWith(term)) return ranks.labelPrefix;
  if (name.includes(` ${term}`)) return ranks.labelWordPrefix;
  if (name.includes(term)) return ranks.label;
  if (key.toLowerCase().includes(term)) return ranks.key;
  if (group.toLowerCase().includes(term)) return ranks.group;
  return title.toLowerCase().includes(term) ? ranks.description : Number.POSITIVE_INFINITY;
}

/** The targets that fit every word of a search, best ones first; all of them for an empty one. */
export function rankLearnTargets(
  definitions: readonly MidiLearnTargetDefinition[],
  query: string,
): LearnTargetMatch[] {
  const text = query.trim().replace(/\s+/g, ' ').toLowerCase();
  if (!text) {
    return definitions.map((definition) => ({
      definition,
      rank: LEARN_TARGET_SEARCH_RANKS.labelPrefix,
      highlight: null,
    }));
  }
  return definitions
    .map((definition) => {
      const start = definition.label.toLowerCase().indexOf(text);
      return {
        definition,
        rank: Math.max(...text.split(' ').map((term) => rankTerm(term, definition))),
        highlight: start < 0 ? null : { start, length: text.length },
      };
    })
    .filter(({ rank }) => Number.isFinite(rank))
    .sort((left, right) => left.rank - right.rank);
}

/** Matches under their groups, the groups in the order of their first members. */
export function groupLearnTargetMatches(
  matches: readonly LearnTargetMatch[],
): { group: string; items: LearnTargetMatch[] }[] {
  const groups = new Map<string, LearnTargetMatch[]>();
  for (const match of matches) {
    const group = match.definition.group || 'Other';
    groups.set(group, [...(groups.get(group) ?? []), match]);
  }
  return [...groups].map(([group, items]) => ({ group, items }));
}
