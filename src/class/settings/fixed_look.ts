import { readFileSync } from 'node:fs';
import { join } from 'node:path';

/**
 * Light or dark, for a window that opens before the settings do; undefined where the look follows the
 * system. A file that is missing or damaged means the look of a new one.
 */
export function readFixedLook(userData: string): 'light' | 'dark' | undefined {
  try {
    const theme: unknown = JSON.parse(readFileSync(join(userData, 'config.json'), 'utf8')).app.ui.theme;
    if (theme === 'system') return undefined;
    return theme === 'dark' ? 'dark' : 'light';
  } catch {
    return 'light';
  }
}
