/** Finds the words by which a memory and a query are compared. */

const MAX_TERMS = 64;
const MAX_MATCHED_TERMS = 24;

/**
 * Scripts without spaces between words, so that words can only be guessed: two characters that stand together
 * often are one.
 */
const UNSPACED = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]+/gu;
/** Words of other scripts. Within Chinese, a foreign word often stands without spaces around it. */
const WORD = new RegExp(`${UNSPACED.source}|(?:(?!${UNSPACED.source})[\\p{L}\\p{N}_])+`, 'gu');

/** Gives texts that look and mean the same one common form. */
export function normalizeText(value: unknown): string {
  return String(value ?? '')
    .normalize('NFKC')
    .replace(/\r\n?/g, '\n')
    .trim();
}

/**
 * The first words of a text. If there is room for them, pairs of characters follow from the parts that are
 * written without spaces.
 */
export function agentMemorySearchTerms(text: string): string[] {
  return [...firstTerms(normalizeText(text))];
}

/** The same for a stored text, which has its common form already. It reads no further than it must. */
export function firstTerms(text: string): Set<string> {
  const terms = new Set<string>();
  for (const term of termsOf(text)) {
    terms.add(term.toLowerCase());
    if (terms.size === MAX_TERMS) break;
  }
  return terms;
}

function* termsOf(text: string): Generator<string> {
  for (const [word] of text.matchAll(WORD)) if (word.length > 1) yield word;
  for (const [run] of text.matchAll(UNSPACED)) {
    const characters = [...run];
    if (characters.length === 1) yield run;
    for (let index = 1; index < characters.length; index++)
      yield `${characters[index - 1]}${characters[index]}`;
  }
}

/** Whether the text has any of the first terms, however far back in it. */
export function holdsAnyTerm(text: string, terms: string[]): boolean {
  const wanted = new Set(terms.slice(0, MAX_MATCHED_TERMS));
  // Most memories hold none of the terms in any place. This test shows that long before all their words are
  // known.
  if (!new RegExp([...wanted].join('|')).test(text.toLowerCase())) return false;
  for (const term of termsOf(text)) if (wanted.has(term.toLowerCase())) return true;
  return false;
}
