import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { isPlainRecord } from '../../rules/records';
import type { WindowPlace } from '../../shell/types';
import { parseJson } from '../parse_json';

/** Of its own, since a window opens before any settings are read, and moves often. */
const fileIn = (userData: string) => join(userData, 'window.json');

/** Where the window was left; undefined where nobody knows. */
export function readWindowPlace(userData: string): WindowPlace | undefined {
  let text = '';
  try {
    text = readFileSync(fileIn(userData), 'utf8');
  } catch {
    // No window has been moved yet.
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
    // Without it the next window opens in the middle.
  }
}
