// Builds the main process, its bridge into the page, and the page, side by side.
import { fileURLToPath } from 'node:url';
import { build } from 'vite';
import { writeServiceList } from './service_list.mjs';

const CONFIGS = ['vite.main.config.ts', 'vite.bridge.config.ts', 'vite.config.ts'];

export async function buildAll() {
  writeServiceList();
  process.env.NODE_ENV = 'production';
  await Promise.all(CONFIGS.map((configFile) => build({ configFile, logLevel: 'warn' })));
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await buildAll();
