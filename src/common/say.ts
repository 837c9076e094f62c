import { getEnvironmentData, setEnvironmentData } from 'node:worker_threads';
import { LOCALES, type Locale } from '../rules/settings';
import { type TextCode, type TextValues, textOf } from '../rules/texts';

/** The index of the language in force. Every thread has the same memory, so that they all change with the person. */
const spoken = sharedIndex();

function sharedIndex(): Int32Array {
  const shared = getEnvironmentData('language');
  if (shared instanceof Int32Array) return shared;
  const own = new Int32Array(new SharedArrayBuffer(Int32Array.BYTES_PER_ELEMENT));
  setEnvironmentData('language', own);
  return own;
}

/** From now on the person is told everything in this language. */
export function speak(locale: Locale): void {
  spoken[0] = LOCALES.indexOf(locale);
}

/** The one that the person reads the program in. */
export const languageInForce = (): Locale => LOCALES[spoken[0] ?? 0] ?? 'zh-CN';

/** A text for the person, in the language in force now: never keep one from while a module loads. */
export function say<Code extends TextCode>(code: Code, ...values: TextValues<Code>): string {
  return textOf(languageInForce(), code, ...values);
}

/** Several reasons or paths as one text. */
export const sayAll = (texts: readonly string[]): string => texts.join(say('NEXT_REASON'));

export const sayNames = (names: readonly string[]): string => names.join(say('NEXT_NAME'));
