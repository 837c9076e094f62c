/** Patterns such as "*.{ts,md}" for the names that a search looks at. */
import { invalidRequest } from './requests';

const MAX_LENGTH = 128;
const MAX_PATTERNS = 32;

/**
 * Makes one pattern for each choice in braces. An empty pattern stands for all names. Paths and character
 * classes are refused.
 */
export function parseNamePattern(value: unknown): string[] {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it looks for
  if (typeof value !== 'string' || value.length > MAX_LENGTH || /[\\/[\]\0-\x1f]/.test(value))
    throw invalidRequest();
  let patterns = [value || '*'];
  while (patterns.some((pattern) => pattern.includes('{'))) {
    patterns = patterns.flatMap(expandFirst);
    if (patterns.length > MAX_PATTERNS) throw invalidRequest();
  }
  if (patterns.some((pattern) => /[},]/.test(pattern))) throw invalidRequest();
  return patterns;
}

function expandFirst(pattern: string): string[] {
  if (!pattern.includes('{')) return [pattern];
  const [, before, inner, after] = /^([^{}]*)\{([^{}]*)\}(.*)$/.exec(pattern) ?? [];
  const choices = inner?.split(',') ?? [];
  if (choices.length < 2 || choices.includes('')) throw invalidRequest();
  return choices.map((choice) => before + choice + after);
}

/** Goes through the name once, however many stars there are. */
export function matchesPattern(name: string, pattern: string): boolean {
  let at = 0;
  let next = 0;
  let star = -1;
  /** Where the star's part of the name ends, as far as is known. */
  let starEnd = 0;
  while (at < name.length) {
    if (pattern[next] === '*') {
      star = next;
      starEnd = at;
      next += 1;
    } else if (pattern[next] === '?' || pattern[next] === name[at]) {
      at += 1;
      next += 1;
    } else if (star >= 0) {
      starEnd += 1;
      at = starEnd;
      next = star + 1;
    } else {
      return false;
    }
  }
  while (pattern[next] === '*') next += 1;
  return next === pattern.length;
}
