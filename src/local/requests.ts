/** Values of a request from the page. Whatever doesn't fit is refused, and nothing is put right. */

import { requireLocalRecord } from './checks';
import { LocalError } from './local_error';

/** The request itself, which has exactly these fields. */
export function requireFields<K extends string>(value: unknown, fields: readonly K[]): Record<K, unknown> {
  return requireLocalRecord(value, fields, 'LOCAL_REQUEST_INVALID');
}

export function requireOneOf<const T extends string | number>(value: unknown, choices: readonly T[]): T {
  const choice = choices.find((one) => one === value);
  if (choice === undefined) throw invalidRequest();
  return choice;
}

/** Takes a whole number that JSON carries exactly. */
export function requireWholeNumber(value: unknown, least = 0, most = Number.MAX_SAFE_INTEGER): number {
  if (!Number.isSafeInteger(value) || Number(value) < least || Number(value) > most) throw invalidRequest();
  return Number(value);
}

export function requireBoolean(value: unknown): boolean {
  if (typeof value !== 'boolean') throw invalidRequest();
  return value;
}

export const invalidRequest = () => new LocalError('LOCAL_REQUEST_INVALID');
