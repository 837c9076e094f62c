import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { isPlainRecord } from '../../rules/records';
import type { WindowPlace } from '../../shell/types';
import { parseJson } from '../parse_json';

/**
 * The window's place has a file of its own, since the window opens before the settings are read, and is moved
 * often.
 */
const fileIn = (userData: string) => join(userData, 'window.json');

/** The place where the window was last; undefined if it isn't known. */
export function readWindowPlace(userData: string): WindowPlace | undefined {
  let text = '';
  try {
    text = readFileSync(fileIn(userData), 'utf8');
  } catch {
    // The window has never been moved.
    return undefined;
  }
  const place = parseJson(text);
  if (!isPlainRecord(place)) return undefined;
  const { x, y, width, height, isMaximized } = place;
  const isPlace = [x, y, width, height].every(Number.isInteger) && Number(width) > 0 && Number(height) > 0;
  if (!isPlace) return undefined;
  return {
    x: Number(x),
    y: Number(y),
    width: Number(width),
    height: Number(height),
    isMaximized: isMaximized === true,
  };
}

export function keepWindowPlace(userData: string, place: WindowPlace): void {
  try {
    writeFileSync(fileIn(userData), JSON.stringify(place));
  } catch {
    // If this fails, the next window opens in the middle.
  }
}
