/**
 * Reads settings for the program. Missing values get their defaults, since a file that was edited or comes
 * from elsewhere may have gaps.
 */
import { requireHandle } from '../../common/common';
import { isPlainRecord } from '../../rules/records';
import { DEFAULT_SETTINGS } from './defaults';

/** Gives the stored value, with defaults in its gaps at any depth. Nothing is written. */
export function readSettings<T>(path: string): T {
  return fillGaps(requireHandle('store').get(path), findDefault(path)) as T;
}

/**
 * Whether this setting exists. That includes settings that are missing in the file: they have their default,
 * and can be changed like any other.
 */
export function isSetting(path: string): boolean {
  return requireHandle('store').has(path) || findDefault(path) !== undefined;
}

function findDefault(path: string): unknown {
  let value: unknown = DEFAULT_SETTINGS;
  for (const name of path.split('.')) {
    value = isPlainRecord(value) && Object.hasOwn(value, name) ? value[name] : undefined;
  }
  return value;
}

function fillGaps(stored: unknown, defaults: unknown): unknown {
  if (!isPlainRecord(defaults)) return stored ?? defaults;
  const filled: Record<string, unknown> = isPlainRecord(stored) ? { ...stored } : {};
  for (const [name, value] of Object.entries(defaults)) filled[name] = fillGaps(filled[name], value);
  return filled;
}
