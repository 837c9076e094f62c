// Builds the main process, its bridge into the page, and the page, side by side.
import { mkdirSync, rmSync, symlinkSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { build } from 'vite';
import { writeServiceList } from './service_list.mjs';

const CONFIGS = ['vite.main.config.ts', 'vite.bridge.config.ts', 'vite.config.ts'];

export async function buildAll() {
  writeServiceList();
  process.env.NODE_ENV = 'production';
  await Promise.all(CONFIGS.map((configFile) => build({ configFile, logLevel: 'warn' })));
  linkNode();
}

/** The launcher starts the Node that the native packages were built for, whatever the desktop's PATH. */
function linkNode() {
  const dist = fileURLToPath(new URL('../dist/', import.meta.url));
  mkdirSync(dist, { recursive: true });
  rmSync(`${dist}node`, { force: true });
  symlinkSync(process.execPath, `${dist}node`);
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await buildAll();
