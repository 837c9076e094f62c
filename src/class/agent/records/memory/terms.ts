/** By which words a memory is found. */

const MAX_TERMS = 64;
const MAX_MATCHED_TERMS = 24;
const MAX_SEARCH_TEXT_CHARS = 24_000;

const WORD = /[\p{L}\p{N}_]+/gu;
const WHOLE_WORD = /^[\p{L}\p{N}_]+$/u;
/** Written without spaces, so that words can only be guessed: two characters that stand together often are one. */
const UNSPACED = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]+/gu;

/** One form for what looks and means the same. */
export function normalizeText(value: unknown): string {
  return String(value ?? '')
    .normalize('NFKC')
    .replace(/\r\n?/g, '\n')
    .trim();
}

/** The first words of the text, and of text without spaces its pairs of characters, when there is room for them. */
export function agentMemorySearchTerms(text: string): string[] {
  return [...firstTerms(normalizeText(text))];
}

/** The same for what is stored, and so has its one form already. Reads no further than it must. */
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

/** What the full-text index holds of a memory. It finds whole words only, hence the pairs at the end. */
export function buildAgentMemorySearchText(content: string, tags: string[] = []): string {
  const text = normalizeText(`${content}\n${tags.join(' ')}`).toLowerCase();
  return `${text}\n${agentMemorySearchTerms(text).join(' ')}`.slice(0, MAX_SEARCH_TEXT_CHARS);
}

/** Any of the words. They stand in quotes, so that none is taken for an operator. */
export function buildAgentMemoryMatchQuery(text: string): string {
  return agentMemorySearchTerms(text)
    .filter((term) => WHOLE_WORD.test(term))
    .slice(0, MAX_MATCHED_TERMS)
    .map((term) => `"${term}"`)
    .join(' OR ');
}
