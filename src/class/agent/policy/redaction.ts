/**
 * Takes secrets out of what the agent reads, on its way to a model. Nothing else goes, since the model
 * changes files by what it has read. What is stored goes through `stored_redaction.ts`, which takes out more.
 */
import { redactLiteralSecrets } from './literal_secrets';
import { redactSecretColumns } from './secret_columns';

export const REDACTED = '[redacted]';
const REDACTED_PEM = '[redacted-pem]';
/** Longest JSON text, which is enough for every event. Longer results are cut, not left out. */
export const MAX_JSON_CHARS = 65_536;

const SENSITIVE_KEY =
  /api[-_]?key|authorization|cookie|password|passwd|passphrase|private[-_]?key|secret|token/i;
/** Only private keys are secret. Certificates are for everybody. */
const PEM_START = /-----BEGIN [^-]*PRIVATE KEY[^-]*-----/g;
const PEM_END = /-----END [^-]*PRIVATE KEY[^-]*-----/g;
const KEY_CHARACTER = /[\w\s+/=\\]/;
/** A key that is cut off, with the lines above it that say how it is locked. */
const KEY_WITHOUT_END =
  /-----BEGIN [^-]*PRIVATE KEY[^-]*-----(?:[\s\\]|(?:Proc-Type|DEK-Info): [\w,-]+|[A-Za-z\d+/=]{16,})*(?:[A-Za-z\d+/=]+\s*(?![\s\S]))?/g;
/**
 * Lines from within a key, which have one of these lengths. A search puts numbers before them. The first
 * alternative matches public blocks, which stay.
 */
const KEY_LINES =
  /-----BEGIN (?![^-]*PRIVATE)[^-]+-----[^-]*|^(?:(?:\d+[:-])?(?:[A-Za-z\d+/]{64}|[A-Za-z\d+/]{70})(?:\r?\n|(?![\s\S])))+/gm;
const END_OF_PUBLIC = /^[A-Za-z\d+/=]*\s*-----END (?![^-]*PRIVATE)/;

/**
 * A token has a digit, or is longer than words are. A server that asks for a token says `Bearer realm=`,
 * which has neither.
 */
const BEARER = /(\bBearer[ \t]+)(?=[\w.~+/=-]{0,64}\d|[\w.~+/=-]{20})[\w.~+/=-]+/gi;
const BASIC = /(\bauthorization\W{1,8}basic[ \t]+)[a-z\d+/=]{4,}/gi;

/** Many services begin their keys with letters of their own, by which they are known whatever name stands before them. */
const BEGINNINGS = [
  'gh[oprsu]_ github_pat_ gl(?:pat|dt|rt|ptt|oas|cbt|ft)- glsa_ [rs]k_(?:live|test)_ whsec_ xox[a-z]- xapp- AIza GOCSPX-',
  String.raw`ya29\. hvs\. shp(?:at|ca|pa|ss)_ dckr_[op]at_ do[opr]_v1_ tskey- AGE-SECRET-KEY-`,
].flatMap((line) => line.split(' '));
const KNOWN_KEYS = [
  `(?:${BEGINNINGS.join('|')})[\\w-]{12,}`,
  // Ordinary names begin like these, too, so a long key must follow.
  String.raw`(?:sk-(?:[a-z\d]+-){0,3}|npm_|hf_|gsk_|pypi-)[A-Za-z\d]{20,}[\w-]*`,
  String.raw`(?:AKIA|ASIA)[A-Z\d]{16}(?![\w-])`,
  String.raw`eyJ[\w-]{8,}\.eyJ[\w-]{8,}(?:\.[\w-]*)?|SG\.[\w-]{16,}\.[\w-]{16,}`,
];
/**
 * A key can follow the escape of a line's end or of a sign in an address, which ends with a letter or a
 * digit.
 */
const KNOWN_KEY = new RegExp(String.raw`(?<=^|[^\w-]|\\[nrt]|%[\dA-F]{2})(?:${KNOWN_KEYS.join('|')})`, 'g');

/**
 * A value that is nested deeper than this is cut. This also ends the walk through a value that holds itself.
 */
const MAX_DEPTH = 8;

export const isSensitiveKey = (key: string): boolean => SENSITIVE_KEY.test(key);

export function redactAgentText(text: string): string {
  return redactLiteralSecrets(redactKeysAndTokens(redactSecretColumns(text, REDACTED)), REDACTED);
}

/** This much of the text ahead of a page tells whether the page begins within a secret. */
export const LENGTH_AHEAD = 4096;

/** So much of the beginning of a text holds its first line, which can be the heading of a table. */
export const HEADING_LENGTH = 1024;

/** What a page of the text that begins at `from` has to be redacted with. */
export function textAhead(text: string, from: number): string {
  const near = Math.max(0, from - LENGTH_AHEAD);
  return firstLineOf(text.slice(0, Math.min(near, HEADING_LENGTH))) + text.slice(near, from);
}

/** Empty if the line goes on after this beginning of a text. */
export const firstLineOf = (start: string): string => start.slice(0, start.indexOf('\n') + 1);

/** Redacts a page, including the end of a secret whose beginning, or name, stands `ahead` of it. */
export function redactPage(ahead: string, page: string): string {
  const rest = redactSecretColumns(ahead + page, REDACTED, ahead.length);
  const alone = redactAgentText(rest);
  const whole = redactAgentText(ahead + rest);
  if (whole.endsWith(alone)) return alone;
  let same = 0;
  while (whole.at(-1 - same) === alone.at(-1 - same)) same += 1;
  return REDACTED + alone.slice(alone.length - same);
}

/** So much of a line on both sides of the words that were found tells what is a secret there. */
const AROUND_FOUND = 4096;

/**
 * A line in which a search has found the words, as a model may see it, and where they stand in that. Undefined if they
 * are in a part that is taken out: otherwise a secret could be guessed letter by letter. `heading` is the first line
 * of the file.
 */
export function redactFoundLine(
  line: string,
  words: string,
  { found = line.indexOf(words), heading = '' } = {},
): { text: string; found: number } | undefined {
  const part = line.slice(Math.max(0, found - AROUND_FOUND), found + AROUND_FOUND);
  const text = redactPage(heading, part);
  const place = text.replaceAll(REDACTED, (mark) => '\0'.repeat(mark.length)).indexOf(words);
  return place < 0 ? undefined : { text, found: place };
}

/** Takes out private keys, whole or in part, and what proves to a web server or a service who somebody is. */
export function redactKeysAndTokens(text: string): string {
  return redactCutKeys(redactPem(text))
    .replace(BEARER, `$1${REDACTED}`)
    .replace(BASIC, `$1${REDACTED}`)
    .replace(KNOWN_KEY, REDACTED);
}

/** One pattern for a whole block would search the rest of the text again for each start without an end. */
function redactPem(text: string): string {
  let redacted = '';
  let kept = 0;
  PEM_START.lastIndex = 0;
  for (let start = PEM_START.exec(text); start; start = PEM_START.exec(text)) {
    PEM_END.lastIndex = PEM_START.lastIndex;
    if (!PEM_END.test(text)) break;
    redacted += text.slice(kept, start.index) + REDACTED_PEM;
    kept = PEM_END.lastIndex;
    PEM_START.lastIndex = kept;
  }
  return redacted + text.slice(kept);
}

/**
 * Takes out parts of keys. Whole ones are gone already: what is left has lost its beginning, its end or both.
 */
function redactCutKeys(text: string): string {
  let redacted = '';
  let kept = 0;
  for (const end of text.matchAll(PEM_END)) {
    let start = end.index;
    while (start > kept && KEY_CHARACTER.test(text.charAt(start - 1))) start--;
    redacted += text.slice(kept, start) + REDACTED_PEM;
    kept = end.index + end[0].length;
  }
  return (redacted + text.slice(kept))
    .replace(KEY_WITHOUT_END, REDACTED_PEM)
    .replace(KEY_LINES, (lines, at: number, all: string) => {
      const isPublic =
        lines.startsWith('-----') ||
        END_OF_PUBLIC.test(all.slice(at + lines.length, at + lines.length + 128));
      // Digests can be as long, but have small letters only.
      return isPublic || !/[A-Z]/.test(lines) || !/[a-z]/.test(lines) ? lines : `${REDACTED_PEM}\n`;
    });
}

/** The value as JSON without its secrets, cut to `maxChars`; with 0 it is never cut. */
export function safeAgentJson(value: unknown, maxChars = MAX_JSON_CHARS): string {
  return redactedJson(value, maxChars, { text: redactAgentText });
}

export interface Redaction {
  text(text: string): string;
  /** A member of this name is of no use in parts: it stays as it is, or goes when it holds a secret. */
  wholeMember?: string;
}

export function redactedJson(value: unknown, maxChars: number, redaction: Redaction): string {
  let json: string | undefined;
  try {
    json = JSON.stringify(redactValue(value, 0, redaction));
  } catch {
    // Some values have no JSON form, such as a big integer.
  }
  if (json === undefined) return JSON.stringify({ error: '无法序列化 Agent 数据' });
  if (maxChars <= 0 || json.length <= maxChars) return json;
  return JSON.stringify({ truncated: true, originalChars: json.length, content: json.slice(0, maxChars) });
}

function redactValue(value: unknown, depth: number, redaction: Redaction): unknown {
  if (depth > MAX_DEPTH) return '[truncated]';
  if (typeof value === 'string') return redaction.text(value);
  if (Array.isArray(value)) return value.map((item) => redactValue(item, depth + 1, redaction));
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [key, redactMember(key, member, depth + 1, redaction)]),
  );
}

function redactMember(key: string, value: unknown, depth: number, redaction: Redaction): unknown {
  if (value === undefined) return undefined;
  // A number under such a name counts or limits something.
  if (isSensitiveKey(key) && typeof value !== 'number' && typeof value !== 'boolean') return REDACTED;
  if (key !== redaction.wholeMember) return redactValue(value, depth, redaction);
  const json = JSON.stringify(value);
  return redaction.text(json) === json ? value : undefined;
}

/**
 * Whether something was taken out of the text. Such a text is never written to a file when a model gives it
 * or it was stored: the mark would stand where the secret was. What a tool itself has read from a file may
 * hold a mark.
 */
export function holdsRedactionMark(text: string): boolean {
  return text.includes(REDACTED) || text.includes(REDACTED_PEM);
}
