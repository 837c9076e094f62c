import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { common } from '../common/common';
import { isDiskFull } from '../common/errors';
import type { Shell } from '../shell/types';
import { startPageServer } from './page_server';

/** The address of the page's development server. */
const DEVELOPMENT_PAGE = 'http://localhost:3008/';

/** Makes the page reachable for the rest of the run, and gives its address. */
export async function openPage(shell: Shell): Promise<string> {
  return shell.facts.packaged ? servePage(shell) : useDevelopmentServer(shell);
}

function useDevelopmentServer(shell: Shell): string {
  shell.registerShortcut('F11', () => common.mainWindow?.contents.toggleDeveloperTools());
  shell.registerShortcut('F5', () => common.mainWindow?.contents.reload());
  return DEVELOPMENT_PAGE;
}

async function servePage(shell: Shell): Promise<string> {
  const memory = join(shell.facts.userData, 'page-port');
  const lastPort = readPort(memory);
  const port = await startPageServer(
    join(import.meta.dirname, '../web'),
    lastPort,
    shell.whenPageIsPrepared(),
  );
  if (port !== lastPort) rememberPort(memory, port);
  return `http://localhost:${port}/`;
}

function rememberPort(file: string, port: number): void {
  try {
    writeFileSync(file, String(port));
  } catch (error) {
    // If the port can't be stored, the next start finds the page's storage empty. That is no reason to fail
    // now.
    if (!isDiskFull(error)) throw error;
  }
}

function readPort(file: string): number {
  try {
    const port = Number(readFileSync(file, 'utf8'));
    return Number.isInteger(port) && port > 0 && port < 65_536 ? port : 0;
  } catch {
    // At the first start no port is stored.
    return 0;
  }
}
