/**
 * The program's folder holds several builds, each whole in a folder of its own below `dist`: what runs keeps its files
 * while others come and go. This imports no package, since it also serves where none can be loaded.
 */
import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';

/** The launcher starts the build that `current` names, and tries the one in `next` once there is one. */
type Place = 'current' | 'next';

/** What the watcher of a build on trial takes for a good end. Anything else is why it has failed. */
export const NO_FAILURE = 'no failure';

/** Where this build lies. Tests run from the sources, and belong to none. */
export const buildFolder = resolve(import.meta.dirname, '..');
const BUILD_NAME = /^\d+$/;
/** Beside its process, the mark of a run. */
const RUN = 'run-';
/** What all builds of a released copy shared before each had its own. Only such a copy has the key at its top. */
const FORMERLY_SHARED = [
  'node_modules',
  'package.json',
  'package-lock.json',
  '.npmrc',
  'bin/node',
  'resources',
];
const FORMER_KEY = 'resources/update_key.pem';
/** Begins the name of a release that is being unpacked; the process that does it follows. */
export const UNPACKED = 'release-';
/** Ends the name of a build in the making, which begins with its process. */
const MAKING = '.new';

/** What the launcher reads: the Node of the build, and its name. Empty where no build is named. */
export function readEntry(dist: string, place: Place): string {
  const file = join(dist, place);
  return existsSync(file) ? readFileSync(file, 'utf8') : '';
}

/** In one step: the launcher may read it at any moment, also after a power cut. */
export function writeEntry(dist: string, place: Place, entry: string): void {
  const draft = join(dist, `${place}-${process.pid}`);
  writeFileSync(draft, entry, { flush: true });
  renameSync(draft, join(dist, place));
}

export function dropNext(dist: string): void {
  rmSync(join(dist, 'next'), { force: true });
}

/** For the launcher: it doesn't try the next build, which stays where nobody may delete it. */
const NO_TRIAL = { KV_NO_TRIAL: '1' };

/** The build that has worked, whatever else is there. */
export const startFormerBuild = (args: string[]): void => startLauncher(args, undefined, NO_TRIAL);

/** In a process that outlives this one. */
export function startLauncher(args: string[], folder = resolve(buildFolder, '../..'), more = {}): void {
  const windows = process.platform === 'win32';
  const launcher = join(folder, 'bin', windows ? 'kv-term.cmd' : 'kv-term');
  // The shell of Windows ends a name at its first blank.
  const quoted = (text: string) => (windows ? `"${text}"` : text);
  const env = { ...process.env, KV_EARLY_BROWSER: undefined, ...more };
  const options = { detached: true, stdio: 'ignore', cwd: folder, shell: windows, env } as const;
  spawn(quoted(launcher), args.map(quoted), options)
    .on('error', (error) => console.error(error))
    .unref();
}

export const nameIn = (entry: string) => entry.split('\n')[1] ?? '';

/**
 * Takes over what an unpacked release holds: its build, which the next start tries, and the single files beside it,
 * each in one step. Nothing that runs loses a file.
 */
export function addRelease(release: string, folder: string): void {
  const dist = join(folder, 'dist');
  const entry = readEntry(join(release, 'dist'), 'current');
  const build = join(dist, nameIn(entry));
  // Another window may have brought it already.
  const isThere = (['current', 'next'] as const).some((place) => readEntry(dist, place) === entry);
  if (!isThere && !isRunning(build)) {
    rmSync(build, { recursive: true, force: true });
    try {
      renameSync(join(release, 'dist', nameIn(entry)), build);
    } catch (error) {
      // Or just now, which each system calls otherwise.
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

/** Whether a start, told by its arguments, was one of another build of this same copy. */
export function isOtherBuild([, script = '']: string[], folder = buildFolder): boolean {
  const other = resolve(script, '../..');
  return BUILD_NAME.test(basename(other)) && dirname(other) === dirname(folder) && other !== folder;
}

/** Keeps the files of this run until it has ended. */
export function noteRun(folder = buildFolder): void {
  if (!BUILD_NAME.test(basename(folder))) return;
  const mark = join(folder, `${RUN}${process.pid}`);
  try {
    writeFileSync(mark, '');
  } catch {
    // Who can't write here can't take the files away either.
    return;
  }
  process.once('exit', () => rmSync(mark, { force: true }));
}

/** Deletes what killed updates and builds have left: each is as large as the program. */
export function dropBrokenOff(dist: string): void {
  for (const name of readdirSync(dist)) {
    if (!name.startsWith(UNPACKED) && !name.endsWith(MAKING)) continue;
    if (!isAlive(Number.parseInt(name.replace(UNPACKED, ''), 10))) remove(join(dist, name));
  }
}

/** Deletes all but the newest builds, the former one, those that the launcher may start, and those that run. */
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
    // Windows keeps what is open; the next look takes it.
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
    // Somebody else's.
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}
