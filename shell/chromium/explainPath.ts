/** What is wrong with a file or folder, by the system's codes, and what people can do about it. */
const TROUBLES: Record<string, string> = {
  ENOSPC: 'has no room left on its disk: make some',
  EDQUOT: 'has no room left on its disk: make some',
  EACCES: 'belongs to somebody else: change its rights, or start as the one who owns it',
  EPERM: 'belongs to somebody else: change its rights, or start as the one who owns it',
  EBUSY: 'is held by another program: end that one, then start again',
  EROFS: 'lies on a disk that can only be read: make it writable',
  ENOTDIR: 'is no folder, or lies in something that is none: move what stands there away',
  EEXIST: 'is no folder: move what stands there away',
  EISDIR: 'is a folder, where a file is needed: move it away',
};

/** One sentence for whoever started the program. */
export function explainPath(what: string, path: string, error: unknown): string {
  const { code = '', message } = error as NodeJS.ErrnoException;
  return `${what} ${path} ${TROUBLES[code] ?? `can not be used (${message})`}.`;
}
