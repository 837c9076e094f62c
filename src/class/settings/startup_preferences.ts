import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import { CodedError } from '../../common/errors';
import type { JsonStore } from '../storage/json_store';

/** What the program shows first: a local terminal or the list of servers. */
export type StartupPage = 'local' | 'remote';

export class StartupPreferenceError extends CodedError {
  constructor(code: 'STARTUP_PAGE_INVALID' | 'STARTUP_STATE_INVALID' | 'STARTUP_SAVE_FAILED') {
    super('Startup preference is unavailable.', code);
  }
}

const TRACES = ['config.json', 'device-state.json', 'db/app.db', 'db/agent.db'];

/**
 * The first page for a device without a stored one. Call this before anything creates these files. People who
 * have used the program before, or may have, keep the list of servers.
 */
export function getInitialStartupPage(userDataDirectory: string): StartupPage {
  return TRACES.every((name) => isMissing(join(userDataDirectory, name))) ? 'local' : 'remote';
}

export function readStartupPage(store: JsonStore | null): StartupPage {
  const page = store?.get('startupPage');
  if (!isStartupPage(page)) throw new StartupPreferenceError('STARTUP_STATE_INVALID');
  return page;
}

/** A damaged value is never overwritten, since a later version may have written it. */
export function writeStartupPage(store: JsonStore | null, page: unknown): StartupPage {
  if (!isStartupPage(page)) throw new StartupPreferenceError('STARTUP_PAGE_INVALID');
  if (readStartupPage(store) === page) return page;
  try {
    store?.set('startupPage', page);
  } catch {
    throw new StartupPreferenceError('STARTUP_SAVE_FAILED');
  }
  return page;
}

function isStartupPage(value: unknown): value is StartupPage {
  return value === 'local' || value === 'remote';
}

function isMissing(path: string): boolean {
  try {
    lstatSync(path);
    return false;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT';
  }
}
