import { accessSync, constants } from 'node:fs';
import { posix, win32 } from 'node:path';

const LINUX = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
  'brave-browser',
];
const SNAPS = '/snap/';
const MACOS = ['Google Chrome', 'Microsoft Edge', 'Brave Browser', 'Chromium'];
const WINDOWS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
  'BraveSoftware\\Brave-Browser\\Application\\brave.exe',
  'Chromium\\Application\\chrome.exe',
];

/** Every place where a browser that can draw our window may be installed, best first. */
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
      return inEach((env.PATH ?? '').split(':'), LINUX, posix).toSorted(snapsLast);
  }
}

/** A snap is kept away from hidden folders, and so from the profile in our data folder. */
function snapsLast(one: string, other: string): number {
  return Number(one.startsWith(SNAPS)) - Number(other.startsWith(SNAPS));
}

export function findBrowser(platform = process.platform, env = process.env): string {
  const found = browserPlaces(platform, env).find(isExecutable);
  if (!found) throw new Error('找不到可用的浏览器：请安装 Chromium、Chrome、Edge 或 Brave。');
  return found;
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
