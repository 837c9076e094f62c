/** Cleans the variables of a Windows terminal that may take over values from this process. */
import { win32 } from 'node:path';
import { requireLocalAbsolutePath, WINDOWS_ROOT } from '../../../local/checks';
import type { Environment } from './environment';

/** Windows ignores upper and lower case in the names of variables. */
export function readWindowsEnvironment(source: Environment, name: string): string | undefined {
  const wanted = name.toUpperCase();
  const found = Object.keys(source).find((key) => key.toUpperCase() === wanted);
  return found === undefined ? undefined : source[found];
}

export function resolveWindowsProgramData(source: Environment, systemRoot: string): string {
  try {
    const path = requireLocalAbsolutePath(readWindowsEnvironment(source, 'ProgramData'), 'win32');
    if (/^[a-z]:\\/i.test(path)) return path;
  } catch {
    // The variable is missing or unusable, so the usual folder is taken.
  }
  return win32.join(win32.parse(systemRoot).root, 'ProgramData');
}

/**
 * The system's folders come first, so that no folder from `parent` can put another program ahead of theirs.
 */
export function buildWindowsTerminalPath(systemFolders: string[], parent: string | undefined): string {
  const folders = [...systemFolders, ...(parent?.split(';') ?? [])].map(searchFolder);
  return distinct(folders).join(';');
}

function searchFolder(entry: string): string | null {
  if (/\p{Cc}/u.test(entry)) return null;
  const folder = entry.trim().replace(/^"(.*)"$/, '$1');
  const rooted = WINDOWS_ROOT.test(folder) && !folder.includes(':', 2);
  if (!rooted || /[<>"|?*]|%[^%]+%/.test(folder)) return null;
  const path = win32.normalize(folder);
  return path === win32.parse(path).root ? path : path.replace(/\\+$/, '');
}

const DEFAULT_EXTENSIONS = '.COM;.EXE;.BAT;.CMD';

/** Keeps the order of `parent`, since it decides which of two commands with the same name runs. */
export function buildWindowsTerminalPathExt(parent: string | undefined): string {
  const extensions = (parent?.split(';') ?? []).map((entry) => {
    const extension = entry.trim();
    return !/\p{Cc}/u.test(entry) && /^\.[\w-]+$/.test(extension) ? extension : null;
  });
  return distinct(extensions).join(';') || DEFAULT_EXTENSIONS;
}

/** Drops repeated entries, whatever their case. The first spelling stays. */
function distinct(entries: (string | null)[]): string[] {
  const kept = new Map<string, string>();
  for (const entry of entries) {
    if (entry !== null && !kept.has(entry.toUpperCase())) kept.set(entry.toUpperCase(), entry);
  }
  return [...kept.values()];
}
