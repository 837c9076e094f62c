/** Checks that tools for servers make of their arguments before they send anything. */

import { Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';

const MAX_PATH_CHARS = 1024;

/** Accepts only one spelling of a path, so that the approved path is the one that is touched. */
export function validateFilePath(
  value: unknown,
  label = say('AGENT_FILE_PATH'),
  maxChars = MAX_PATH_CHARS,
): string {
  if (typeof value !== 'string' || !value.startsWith('/'))
    throw new Refusal(say('AGENT_PATH_MUST_BE_ABSOLUTE', { label }));
  if (value.length > maxChars || /[\0\r\n]/.test(value))
    throw new Refusal(say('AGENT_PATH_INVALID', { label }));
  const [, ...names] = value.split('/');
  if (value !== '/' && names.includes('')) throw new Refusal(say('AGENT_PATH_MUST_BE_PLAIN', { label }));
  if (names.includes('.') || names.includes('..'))
    throw new Refusal(say('AGENT_PATH_NO_RELATIVE', { label }));
  return value;
}

export function boundedInteger(value: unknown, fallback: number, min: number, max: number, label: string) {
  const number = value === undefined ? fallback : value;
  if (typeof number !== 'number') throw new Refusal(say('AGENT_NO_INTEGER', { label }));
  if (!Number.isSafeInteger(number) || number < min || number > max)
    throw new Refusal(say('AGENT_INTEGER_RANGE', { label, min, max }));
  return number;
}

/** The same, but a number that is written as text will do, too. */
export const convertedInteger: typeof boundedInteger = (value, ...limits) =>
  boundedInteger(value === undefined ? undefined : Number(value), ...limits);

/** The same, but whatever is no number gets the message about the allowed range. */
export const integerWithin: typeof boundedInteger = (value, ...limits) =>
  boundedInteger(value === undefined || typeof value === 'number' ? value : Number.NaN, ...limits);
