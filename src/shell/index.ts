import { BrowserShell } from './browser/shell';
import type { Shell } from './types';

/** The one place that chooses the desktop under the program. */
export function openShell(args = process.argv.slice(2)): Shell {
  return new BrowserShell(args);
}
