import { getEnvironmentData, setEnvironmentData } from 'node:worker_threads';
import { LOCALES, type Locale } from '../rules/settings';
import { type TextCode, type TextValues, textOf } from '../rules/texts';

/**
 * The index of the person's language. All threads share this memory, so that a change of the language reaches
 * them at once.
 */
const spoken = sharedIndex();

function sharedIndex(): Int32Array {
  const shared = getEnvironmentData('language');
  if (shared instanceof Int32Array) return shared;
  const own = new Int32Array(new SharedArrayBuffer(Int32Array.BYTES_PER_ELEMENT));
  setEnvironmentData('language', own);
  return own;
}

/** Sets the language for all texts from now on. */
export function speak(locale: Locale): void {
  spoken[0] = LOCALES.indexOf(locale);
}

/** The language in which the person uses the program. */
export const languageInForce = (): Locale => LOCALES[spoken[0] ?? 0] ?? 'zh-CN';

/**
 * A text in the person's present language. Don't call this while a module loads, since the language may
 * change later.
 */
export function say<Code extends TextCode>(code: Code, ...values: TextValues<Code>): string {
  return textOf(languageInForce(), code, ...values);
}

/** Joins several reasons or paths to one text. */
export const sayAll = (texts: readonly string[]): string => texts.join(say('NEXT_REASON'));

export const sayNames = (names: readonly string[]): string => names.join(say('NEXT_NAME'));
