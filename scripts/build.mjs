// Builds the main process, its helper program, its bridge into the page, and the page, side by side.
import { cpSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { root } from './commands.mjs';
import { copyPackages } from './packages.mjs';
import { writeServiceList } from './service_list.mjs';
import { hashSources, installFirstPackages } from './setup.mjs';

const PARTS = [
  { configFile: 'vite.main.config.ts', folder: 'main' },
  { configFile: 'vite.native.config.ts', folder: 'main' },
  { configFile: 'vite.threads.config.ts', folder: 'main' },
  { configFile: 'vite.bridge.config.ts', folder: 'main' },
  { configFile: 'vite.config.ts', folder: 'web' },
];
/** Beside those that still run. */
const KEPT_BUILDS = 5;

const dist = join(root, 'dist');

/**
 * Each build has a folder of its own, named by its time, with all that it needs to run: whatever is built, installed
 * or pulled later leaves it alone. The launcher takes the one that `current` names, or tries the one in `next`.
 */
export async function buildAll({ isTried = false } = {}) {
  // Both need packages, which a fresh clone gets only now.
  await installFirstPackages();
  // Mends the pseudo-terminal library when our part of it has changed since it was installed.
  await import('./build_pty.mjs');
  const name = String(Date.now());
  // It gets its name once it is whole.
  const folder = join(dist, `${process.pid}.new`);
  try {
    await fill(folder);
  } catch (error) {
    // On a full disk it would be in everybody's way.
    rmSync(folder, { recursive: true, force: true });
    throw error;
  }
  renameSync(folder, join(dist, name));
  chooseBuild(name, isTried);
  // The build itself knows which others still run.
  const { tidyBuilds } = createRequire(import.meta.url)(join(dist, name, 'main', 'builds.cjs'));
  tidyBuilds(dist, KEPT_BUILDS);
}

async function fill(folder) {
  const { build } = await import('vite');
  // One that was killed may have had the same number.
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder, { recursive: true });
  const madeFrom = hashSources();
  writeServiceList();
  process.env.NODE_ENV = 'production';
  const built = await Promise.allSettled(
    PARTS.map((part) =>
      build({
        configFile: part.configFile,
        logLevel: 'warn',
        build: {
          outDir: join(folder, part.folder),
          emptyOutDir: false,
          // Packages that are copied have theirs beside them.
          license: { fileName: `licences/${part.configFile.replace('.config.ts', '.md')}` },
        },
      }),
    ),
  );
  // Only now does nobody write any more.
  for (const { reason } of built) if (reason) throw reason;
  copyPackages(folder);
  for (const part of ['resources', 'package.json'])
    cpSync(join(root, part), join(folder, part), { recursive: true });
  writeFileSync(join(folder, 'made-from'), madeFrom);
}

/** The launcher starts the Node that the native packages were built for, whatever the desktop's PATH. */
function chooseBuild(name, isTried) {
  const draft = join(dist, `${name}.draft`);
  writeFileSync(draft, `${process.execPath}\n${name}\n`);
  renameSync(draft, join(dist, isTried ? 'next' : 'current'));
  if (!isTried) rmSync(join(dist, 'next'), { force: true });
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await buildAll();
