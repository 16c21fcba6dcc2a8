import { isRecord } from '#engine';

type Fields = Record<string, unknown>;

/** A copy of all lists and records; what else they hold stays the same. */
export function cloneValue<Value>(value: Value): Value {
  if (Array.isArray(value)) return value.map(cloneValue) as Value;
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, field]) => [key, cloneValue(field)])) as Value;
}

export function getValueAtPath(record: unknown, path: string): unknown {
  return path
    .split('.')
    .reduce<unknown>((value, step) => (isRecord(value) ? value[step] : undefined), record);
}

/** Makes the records on the way where they are missing. */
export function setValueAtPath(record: Fields, path: string, value: unknown): void {
  const steps = path.split('.');
  const last = steps.pop()!;
  let holder = record;
  for (const step of steps) {
    const next = holder[step];
    holder = isRecord(next) ? next : (holder[step] = {} as Fields);
  }
  holder[last] = cloneValue(value);
}

export function extractOwnedFields(slice: unknown, ownedPaths: readonly string[]): Fields {
  const owned: Fields = {};
  for (const path of ownedPaths) {
    const value = getValueAtPath(slice, path);
    if (value !== undefined) setValueAtPath(owned, path, value);
  }
  return owned;
}

/** The paths of what a slice holds outside its own, each as high up as it can be told. */
export function listDisallowedFields(slice: unknown, ownedPaths: readonly string[], parent = ''): string[] {
  if (!isRecord(slice)) return [];
  return Object.entries(slice).flatMap(([field, value]) => {
    const path = parent + field;
    if (ownedPaths.includes(path)) return [];
    const leadsToOwned = ownedPaths.some((owned) => owned.startsWith(`${path}.`));
    return leadsToOwned ? listDisallowedFields(value, ownedPaths, `${path}.`) : [path];
  });
}
