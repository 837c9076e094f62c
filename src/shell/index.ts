import { BrowserShell } from './browser/shell';
import type { Shell } from './types';

/** Creates the desktop under the program. No other code chooses its implementation. */
export function openShell(args = process.argv.slice(2)): Shell {
  return new BrowserShell(args);
}
