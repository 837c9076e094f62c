// Builds the main process, its helper program, its bridge into the page, and the page, side by side.
import { mkdirSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { writeServiceList } from './service_list.mjs';
import { installFirstPackages } from './setup.mjs';

const PARTS = [
  { configFile: 'vite.main.config.ts', folder: 'main' },
  { configFile: 'vite.native.config.ts', folder: 'main' },
  { configFile: 'vite.threads.config.ts', folder: 'main' },
  { configFile: 'vite.bridge.config.ts', folder: 'main' },
  { configFile: 'vite.config.ts', folder: 'web' },
];
/** A program that runs goes on reading its own build while newer ones are made. */
const KEPT_BUILDS = 5;

const dist = fileURLToPath(new URL('../dist/', import.meta.url));

/** Each build has a folder of its own, named by its time; the launcher takes the one that `current` names. */
export async function buildAll() {
  // Both need packages, which a fresh clone gets only now.
  installFirstPackages();
  // Mends the pseudo-terminal library when our part of it has changed since it was installed.
  await import('./build_pty.mjs');
  const { build } = await import('vite');
  const name = String(Date.now());
  const folder = join(dist, name);
  mkdirSync(folder, { recursive: true });
  writeServiceList();
  process.env.NODE_ENV = 'production';
  await Promise.all(
    PARTS.map((part) =>
      build({
        configFile: part.configFile,
        logLevel: 'warn',
        build: { outDir: join(folder, part.folder), emptyOutDir: false },
      }),
    ),
  );
  // The launcher starts the Node that the native packages were built for, whatever the desktop's PATH.
  writeFileSync(join(folder, 'current'), `${process.execPath}\n${name}\n`);
  renameSync(join(folder, 'current'), join(dist, 'current'));
  const builds = readdirSync(dist).filter((entry) => /^\d+$/.test(entry));
  for (const old of builds.sort().slice(0, -KEPT_BUILDS)) rmSync(join(dist, old), { recursive: true });
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await buildAll();
