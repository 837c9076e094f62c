import { readFileSync } from 'node:fs';
import { join } from 'node:path';

/**
 * Reads whether the look is light or dark, for a window that opens before the settings do. Undefined if the
 * look follows the system. If the file is missing or damaged, the default counts.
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
