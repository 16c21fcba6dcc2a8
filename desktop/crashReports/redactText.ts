// What must not leave the machine inside a text: credentials, and paths that tell who somebody is.

const REDACTION = '[redacted]';
const LOCAL_PATH_REPLACEMENT = '[local-path]';

/** Query parameters whose values are secret, by their whole name. */
const SECRET_QUERY_KEYS = ['claim', 'key', 'password', 'secret', 'token'];

const SECRET_WORDS = 'authorization|bearer|claim|cookie|key|password|secret|token';
const SECRET_LIKE = new RegExp(SECRET_WORDS, 'i');

const TOKEN_OF_THREE_GROUPS = /\b[\w-]{10,}\.[\w-]{10,}\.[\w-]{10,}\b/g;
const USER_IN_ADDRESS = /\b([a-z][a-z\d+.-]*:\/\/)[^\s/?#"'<>]+@/gi;
const AUTHORIZATION = /\bauthorization\s*[:=]\s*["']?(?:(?:bearer|basic)\s+)?[^"',\s}]+/gi;
const BEARER = /\bbearer\s+[^"',\s}]+/gi;
const BASIC = /\bbasic\s+([a-z\d+/]{4,}={0,2})/gi;
const COOKIES = /\b(cookie)\s*[:=]\s*[^"',;\s}]+(?:;\s*[^"',;\s}]+)*;?/gi;
/** In JSON text: with its texts, lists and records, as under a record's key. */
const QUOTED_KEY = new RegExp(
  String.raw`(["'])([^"']*(?:${SECRET_WORDS})[^"']*)\1\s*:\s*(?:\[[^\]]*\]?|\{[^}]*\}?|(["'])(?:\\.|(?!\3)[^\\])*\3?)`,
  'gi',
);
/** The value is all between quotes, or one word. */
const KEY = new RegExp(
  String.raw`(?<![a-z\d])(${SECRET_WORDS})\s*[:=]\s*(?:(["'])(?:\\.|(?!\2)[^\\])+|[^"',\s}]+)`,
  'gi',
);
const WEB_ADDRESS = /https?:\/\/[^\s"'<>]+/gi;

/** What lies below them may tell who somebody is, and what they play. */
const PRIVATE_FOLDERS = 'Users|Volumes|private|tmp|var|Applications|home|root|run/media|media|mnt';
const UNIX_PATH_TO_BLANK = String.raw`(?:/(?:${PRIVATE_FOLDERS})/[^\s"'<>),]+)+`;

/**
 * Names may hold blanks, and then only what follows tells whether a path goes on: a capital right after somebody's
 * home, another slash, or at last the ending of a file.
 */
const UNIX_PATH = new RegExp(
  [
    UNIX_PATH_TO_BLANK,
    String.raw`(?:(?<=/(?:Users|home)/[^\s/]+)(?: \p{Lu}[^\s"'<>),]*)+)?`,
    String.raw`(?:(?: [^\s"<>/:]+){1,6}/[^\s"'<>),]*)*`,
    String.raw`(?:(?<!\.\w{1,5})(?: [^\s"'<>/:]+){0,6}? [^\s"'<>/:]*\.\w{1,5}\b)?`,
  ].join(''),
  'gu',
);
const WINDOWS_PATH = /[A-Za-z]:\\(?:[^\\/:*?"<>|\r\n]*\\)*[^\\/:*?"<>|\r\n]*/g;

/** In what people write, their sentence goes on after a blank, except within the name of their home. */
const WRITTEN_PATH = new RegExp(
  [
    String.raw`/(?:Users|home)/[^\s/]+(?: \p{Lu}[^\s/]*)+/[^\s"'<>),]*`,
    UNIX_PATH_TO_BLANK,
    String.raw`[A-Za-z]:\\(?:[^\\/:*?"<>|\r\n]*\\)*[^\s\\/:*?"<>|]*`,
  ].join('|'),
  'gu',
);

export function isSecretLikeKey(key: string): boolean {
  return SECRET_LIKE.test(key);
}

function sanitizeUrl(text: string): string {
  const url = URL.canParse(text) ? new URL(text) : null;
  const secrets = [...(url?.searchParams.keys() ?? [])].filter((name) =>
    SECRET_QUERY_KEYS.includes(name.toLowerCase()),
  );
  if (!url || secrets.length === 0) return text;
  for (const name of secrets) url.searchParams.set(name, REDACTION);
  return url.href;
}

function redactLocalPaths(text: string): string {
  return text.replace(UNIX_PATH, LOCAL_PATH_REPLACEMENT).replace(WINDOWS_PATH, LOCAL_PATH_REPLACEMENT);
}

/** The order matters: what an early rule has replaced, a later one may meet again and leaves as it is. */
function redactSecrets(text: string): string {
  return (
    text
      .replace(TOKEN_OF_THREE_GROUPS, REDACTION)
      .replace(USER_IN_ADDRESS, `$1${REDACTION}@`)
      .replace(QUOTED_KEY, `$1$2$1:"${REDACTION}"`)
      .replace(AUTHORIZATION, `authorization=${REDACTION}`)
      .replace(BEARER, `Bearer ${REDACTION}`)
      // "Basic" is also a word: only what holds a name and a password is hidden.
      .replace(BASIC, (whole, credentials) =>
        Buffer.from(credentials, 'base64').includes(':') ? `Basic ${REDACTION}` : whole,
      )
      .replace(COOKIES, `$1=${REDACTION}`)
      .replace(KEY, `$1=${REDACTION}`)
      .replace(WEB_ADDRESS, sanitizeUrl)
  );
}

export function sanitizeSupportString(value: unknown, key = ''): string {
  return isSecretLikeKey(key) ? REDACTION : redactLocalPaths(redactSecrets(String(value)));
}

/** For what people write in their own words: all of it arrives but secrets and paths. */
export function sanitizeWrittenText(text: string): string {
  return redactSecrets(text).replace(WRITTEN_PATH, LOCAL_PATH_REPLACEMENT);
}
