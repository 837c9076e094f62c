/** Values of a request about files. Whatever doesn't fit is refused, and nothing is put right. */
import { LocalFileError } from '../local/path';

export function requireOneOf<const T extends string>(value: unknown, choices: readonly T[]): T {
  const choice = choices.find((one) => one === value);
  if (choice === undefined) throw invalidRequest();
  return choice;
}

export function requireWholeNumber(value: unknown, least: number, most: number): number {
  if (!Number.isInteger(value) || Number(value) < least || Number(value) > most) throw invalidRequest();
  return Number(value);
}

export function requireBoolean(value: unknown): boolean {
  if (typeof value !== 'boolean') throw invalidRequest();
  return value;
}

export const invalidRequest = () => new LocalFileError('LOCAL_REQUEST_INVALID');
