import { accessSync, constants, readFileSync, statSync } from 'node:fs';
import { posix, win32 } from 'node:path';
import { say } from '../../common/say';
import LINUX from './linux_browsers.json';

const SNAPS = '/snap/';
/** Files larger than this are no scripts, but the browser itself. */
const SCRIPT_BYTES = 64 * 1024;
const MACOS = ['Google Chrome', 'Microsoft Edge', 'Brave Browser', 'Chromium'];
const WINDOWS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
  'BraveSoftware\\Brave-Browser\\Application\\brave.exe',
  'Chromium\\Application\\chrome.exe',
];

/** All paths at which a suitable browser may be installed, the best first. */
export function browserPlaces(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): string[] {
  const inEach = (folders: (string | undefined)[], names: string[], { join }: typeof posix) =>
    names.flatMap((name) =>
      folders.filter((folder) => folder !== undefined).map((folder) => join(folder, name)),
    );
  switch (platform) {
    case 'win32':
      return inEach([env.ProgramFiles, env['ProgramFiles(x86)'], env.LOCALAPPDATA], WINDOWS, win32);
    case 'darwin':
      return inEach(
        ['/Applications', posix.join(env.HOME ?? '/', 'Applications')],
        MACOS.map((name) => `${name}.app/Contents/MacOS/${name}`),
        posix,
      );
    default:
      return inEach((env.PATH ?? '').split(':'), LINUX, posix);
  }
}

/** Browsers that have ended in this run without opening a window. */
const useless = new Set<string>();

export function findBrowser(platform = process.platform, env = process.env): string {
  const there = browserPlaces(platform, env).filter((path) => !useless.has(path) && isExecutable(path));
  const found = there.find((path) => !isSnap(path)) ?? there[0];
  if (!found) throw new Error(say('NO_BROWSER'));
  return found;
}

/**
 * Makes `findBrowser` pass over the present browser. If there is no other one it returns false, and the
 * browser can be tried again.
 */
export function passOverBrowser(platform = process.platform, env = process.env): boolean {
  useless.add(findBrowser(platform, env));
  try {
    findBrowser(platform, env);
    return true;
  } catch {
    useless.clear();
    return false;
  }
}

/**
 * Whether this browser is installed as a snap. Snaps can't read hidden folders, and the profile is in one.
 * Some systems have a script in the usual place that starts the snap.
 */
function isSnap(path: string): boolean {
  if (path.startsWith(SNAPS)) return true;
  return statSync(path).size < SCRIPT_BYTES && readFileSync(path, 'utf8').includes(`${SNAPS}bin/`);
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
