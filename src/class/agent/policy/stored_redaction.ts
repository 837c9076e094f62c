/**
 * Takes secrets out of what the agent keeps on disk. Beyond what `redaction.ts` finds, this takes out every
 * value with a key word in its name, literal or not. A text that is JSON stays valid JSON.
 */
import { parseJson } from '../../parse_json';
import { isSensitiveKey, MAX_JSON_CHARS, REDACTED, redactedJson, redactKeysAndTokens } from './redaction';

/**
 * Values with their names. The name may go on after the key word, as in SECRET_KEY_BASE. A value in quotes
 * ends with them or its line.
 */
const ASSIGNED_SECRET =
  /(api[-_]?key|password|passwd|passphrase|secret|token)([-_][\w-]{0,64})?\s*[:=]>?\s*(?:(\\{0,7}["']).*?(?:(?<!\\)\3|$)[^\s,;]*|[^\s,;]+)/gim;
/** Values with a quoted name, as in JSON of which a part is missing, and in settings of other languages. */
const QUOTED_MEMBER =
  /((?:api[-_]?key|authorization|cookie|password|passwd|passphrase|private[-_]?key|secret|token)[\w.-]{0,64}(\\{0,7}["'])\s*[:=]>?\s*)(?:(\\{0,7}["']).*?(?:(?<!\\)\3|$)|[[{].*?(?:[\]}]|$)|[^\s,;}\]]+)/gim;
/** A password in an address, as in `postgres://user:secret@host`. */
const ADDRESS_PASSWORD = /(:\/\/[^\s:@/?#"'\\]{0,256}:)[^\s@/?#"'\\]{1,256}@/g;
/** What follows `authorization:` and the name of any scheme, such as Basic. */
const AUTHORIZATION = /(\bauthorization\s*[:=]\s*[\w-]{1,32}[ \t]+)[\w.~+/=-]+/gi;

/** A text as it may be kept. */
export function redactStoredText(text: string): string {
  return /^\s*["[{]/.test(text) && parseJson(text) !== undefined
    ? redactJsonText(text)
    : redactPlainText(text);
}

/** A value as it may be kept, as JSON of at most `maxChars`; with 0 it is never cut. */
export function storedAgentJson(value: unknown, maxChars = MAX_JSON_CHARS): string {
  return redactedJson(value, maxChars, { text: redactStoredText, wholeMember: 'providerState' });
}

function redactPlainText(text: string): string {
  return redactKeysAndTokens(text)
    .replace(ADDRESS_PASSWORD, `$1${REDACTED}@`)
    .replace(AUTHORIZATION, `$1${REDACTED}`)
    .replace(QUOTED_MEMBER, `$1$2${REDACTED}$2`)
    .replace(ASSIGNED_SECRET, `$1$2=${REDACTED}`);
}

/** Changes valid JSON in place, so that all else keeps its form and long numbers every digit. */
function redactJsonText(json: string): string {
  let redacted = '';
  let kept = 0;
  const replace = (start: number, end: number, text: string) => {
    redacted += json.slice(kept, start) + JSON.stringify(text);
    kept = end;
  };
  for (let start = json.indexOf('"'), end = 0; start >= 0; start = json.indexOf('"', end)) {
    end = endOfString(json, start);
    const text = String(JSON.parse(json.slice(start, end)));
    const safe = redactStoredText(text);
    if (safe !== text) replace(start, end, safe);
    const value = startOfMember(json, end);
    if (value === null || !isSensitiveKey(text)) continue;
    end = endOfValue(json, value);
    replace(value, end, REDACTED);
  }
  return redacted + json.slice(kept);
}

function endOfString(json: string, start: number): number {
  let at = start + 1;
  while (json[at] !== '"') at += json[at] === '\\' ? 2 : 1;
  return at + 1;
}

/** Where the value begins when the string that ended here is the name of a member. */
function startOfMember(json: string, endOfName: number): number | null {
  const colon = /\s*:\s*/y;
  colon.lastIndex = endOfName;
  return colon.test(json) ? colon.lastIndex : null;
}

function endOfValue(json: string, start: number): number {
  let depth = 0;
  let at = start;
  do {
    const sign = /["[\]{}]|[^\s"[\]{},:]+/g;
    sign.lastIndex = at;
    const found = sign.exec(json)?.[0] ?? '';
    at = found === '"' ? endOfString(json, sign.lastIndex - 1) : sign.lastIndex;
    if (found === '[' || found === '{') depth++;
    if (found === ']' || found === '}') depth--;
  } while (depth > 0);
  return at;
}
