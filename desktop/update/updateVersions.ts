/** A version as far as precedence depends on it. */
interface ParsedVersion {
  readonly core: readonly [number, number, number];
  readonly pre: readonly string[];
}

const VERSION = /^(0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*)(?:-([0-9A-Za-z.-]+))?(?:\+[0-9A-Za-z.-]+)?$/;

export function parseVersion(value: unknown): ParsedVersion | null {
  const parts = typeof value === 'string' ? VERSION.exec(value) : null;
  if (!parts) return null;
  const core = parts.slice(1, 4).map(Number);
  const pre = parts[4]?.split('.') ?? [];
  if (!core.every(Number.isSafeInteger) || pre.some((part) => part === '' || /^0\d+$/.test(part)))
    return null;
  return { core: core as [number, number, number], pre };
}

const compare = <Value extends number | bigint | string>(left: Value, right: Value) =>
  left === right ? 0 : left > right ? 1 : -1;

function compareIdentifiers(left: string, right: string) {
  const [leftIsNumber, rightIsNumber] = [left, right].map((part) => /^\d+$/.test(part));
  if (leftIsNumber && rightIsNumber) return compare(BigInt(left), BigInt(right));
  if (leftIsNumber || rightIsNumber) return leftIsNumber ? -1 : 1;
  return compare(left, right);
}

/** Whose catalog names a version: who has a beta gets the next one, too. */
export const readReleaseChannel = (version: string): 'stable' | 'beta' =>
  parseVersion(version)?.pre.length ? 'beta' : 'stable';

/** The order of releases (SemVer 2.0.0): 1 when the left one is newer, -1 when it is older. */
export function compareDesktopUpdateVersions(left: unknown, right: unknown): -1 | 0 | 1 {
  const [a, b] = [parseVersion(left), parseVersion(right)];
  if (!a || !b) throw new Error('invalid-update-version');
  const core = a.core.map((part, index) => compare(part, b.core[index]!)).find((order) => order !== 0);
  if (core) return core;
  if (a.pre.length === 0 || b.pre.length === 0) return compare(b.pre.length && 1, a.pre.length && 1);
  const shared = Math.min(a.pre.length, b.pre.length);
  const pre = a.pre
    .slice(0, shared)
    .map((part, index) => compareIdentifiers(part, b.pre[index]!))
    .find((order) => order !== 0);
  return pre ?? compare(a.pre.length, b.pre.length);
}
