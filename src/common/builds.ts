/**
 * Manages the builds in the program's folder. Each is complete in a folder of its own below `dist`, so that a
 * running program keeps its files while builds are added and removed. This module imports no package, because
 * it is also used when none can be loaded.
 */
import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';

/**
 * The launcher starts the build that the file `current` names. If there is a file `next`, it tries that build
 * first.
 */
type Place = 'current' | 'next';

/**
 * The message that the process watching a new build takes for success. Any other one is the reason of a
 * failure.
 */
export const NO_FAILURE = 'no failure';

/** The folder of the running build. Tests run from the sources, which belong to no build. */
export const buildFolder = resolve(import.meta.dirname, '..');
const BUILD_NAME = /^\d+$/;
/** Prefix of the file that marks a build as running. The id of the process follows. */
const RUN = 'run-';
/**
 * Files at the top of the folder that all builds used before each had its own. Only released copies of that
 * time have `FORMER_KEY`, too.
 */
const FORMERLY_SHARED = [
  'node_modules',
  'package.json',
  'package-lock.json',
  '.npmrc',
  'bin/node',
  'resources',
];
const FORMER_KEY = 'resources/update_key.pem';
/** Prefix of the folder in which a release is being unpacked. The id of the process that does it follows. */
export const UNPACKED = 'release-';
/** Ending of the folder of an unfinished build. Its name begins with the id of the process that makes it. */
const MAKING = '.new';

/**
 * The entry that the launcher reads: the path of the build's Node, and the build's name. Empty when there is
 * no such file.
 */
export function readEntry(dist: string, place: Place): string {
  const file = join(dist, place);
  return existsSync(file) ? readFileSync(file, 'utf8') : '';
}

/**
 * Replaces the file in one step, since the launcher may read it at any moment, even after a power failure.
 */
export function writeEntry(dist: string, place: Place, entry: string): void {
  const draft = join(dist, `${place}-${process.pid}`);
  writeFileSync(draft, entry, { flush: true });
  renameSync(draft, join(dist, place));
}

export function dropNext(dist: string): void {
  rmSync(join(dist, 'next'), { force: true });
}

/**
 * Tells the launcher not to try the build in `next`. That file may still exist, if the folder can't be
 * written to.
 */
const NO_TRIAL = { KV_NO_TRIAL: '1' };

/** Starts the last build that has worked, even if a newer one is there. */
export const startFormerBuild = (args: string[]): void => startLauncher(args, undefined, NO_TRIAL);

/** Starts the program in a process that goes on after this one has ended. */
export function startLauncher(args: string[], folder = resolve(buildFolder, '../..'), more = {}): void {
  const windows = process.platform === 'win32';
  const launcher = join(folder, 'bin', windows ? 'kv-term.cmd' : 'kv-term');
  // The command line of Windows would end a name at its first space.
  const quoted = (text: string) => (windows ? `"${text}"` : text);
  const env = { ...process.env, KV_EARLY_BROWSER: undefined, ...more };
  const options = { detached: true, stdio: 'ignore', cwd: folder, shell: windows, env } as const;
  spawn(quoted(launcher), args.map(quoted), options)
    .on('error', (error) => console.error(error))
    .unref();
}

export const nameIn = (entry: string) => entry.split('\n')[1] ?? '';

/**
 * Moves an unpacked release into the program's folder: its build, which the next start tries, and the single
 * files beside it, each in one step. Running programs keep all their files.
 */
export function addRelease(release: string, folder: string): void {
  const dist = join(folder, 'dist');
  const entry = readEntry(join(release, 'dist'), 'current');
  const build = join(dist, nameIn(entry));
  // Another window may have installed the same build already.
  const isThere = (['current', 'next'] as const).some((place) => readEntry(dist, place) === entry);
  if (!isThere && !isRunning(build)) {
    rmSync(build, { recursive: true, force: true });
    try {
      renameSync(join(release, 'dist', nameIn(entry)), build);
    } catch (error) {
      // If the folder exists now, another window has just installed the build. The error for that differs
      // between systems.
      if (!existsSync(build)) throw error;
    }
  }
  for (const name of ['bin', 'scripts']) {
    mkdirSync(join(folder, name), { recursive: true });
    for (const file of readdirSync(join(release, name)))
      renameSync(join(release, name, file), join(folder, name, file));
  }
  writeEntry(dist, 'next', entry);
}

/** Whether the arguments of a start show that it came from another build in this same folder. */
export function isOtherBuild([, script = '']: string[], folder = buildFolder): boolean {
  const other = resolve(script, '../..');
  return BUILD_NAME.test(basename(other)) && dirname(other) === dirname(folder) && other !== folder;
}

/** Marks this build as running, so that its files aren't deleted before the program has ended. */
export function noteRun(folder = buildFolder): void {
  if (!BUILD_NAME.test(basename(folder))) return;
  const mark = join(folder, `${RUN}${process.pid}`);
  try {
    writeFileSync(mark, '');
  } catch {
    // If this process can't write here, no other one can delete the files either.
    return;
  }
  process.once('exit', () => rmSync(mark, { force: true }));
}

/** Deletes what was left when an update or a build was killed. Each of these is as large as the program. */
export function dropBrokenOff(dist: string): void {
  for (const name of readdirSync(dist)) {
    if (!name.startsWith(UNPACKED) && !name.endsWith(MAKING)) continue;
    if (!isAlive(Number.parseInt(name.replace(UNPACKED, ''), 10))) remove(join(dist, name));
  }
}

/**
 * Deletes old builds. It keeps the newest ones, the former one, those that the launcher may start, and all
 * that are running.
 */
export function tidyBuilds(dist: string, kept: number, former = ''): void {
  const named = [former, nameIn(readEntry(dist, 'current')), nameIn(readEntry(dist, 'next'))];
  const builds = readdirSync(dist)
    .filter((name) => BUILD_NAME.test(name))
    .sort();
  const old = builds.slice(0, -kept).filter((name) => !named.includes(name) && !isRunning(join(dist, name)));
  for (const name of old) remove(join(dist, name));
  dropBrokenOff(dist);
  const left = builds.filter((name) => !old.includes(name));
  const isFormer = existsSync(join(dist, '..', FORMER_KEY));
  if (isFormer && left.every((name) => existsSync(join(dist, name, 'node_modules'))))
    for (const name of FORMERLY_SHARED) remove(join(dist, '..', name));
}

function remove(path: string): void {
  try {
    rmSync(path, { recursive: true, force: true });
  } catch (error) {
    // Windows doesn't delete open files. The next call deletes the rest.
    console.error(error);
  }
}

function isRunning(folder: string): boolean {
  if (!existsSync(folder)) return false;
  const runs = readdirSync(folder).filter((name) => name.startsWith(RUN));
  return runs.some((name) => isAlive(Number(name.slice(RUN.length))));
}

function isAlive(id: number): boolean {
  try {
    process.kill(id, 0);
    return true;
  } catch (error) {
    // EPERM means that the process exists, but belongs to another user.
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}
