/**
 * In automatic mode the person is asked once for each area that a conversation changes, because what lies there
 * may be run later. An area is what belongs together: a project, a web site, the settings of one program.
 */
import { homedir } from 'node:os';
import { posix, win32 } from 'node:path';
import type { AgentTool, PathUse } from '../tools/tool';
import { hashAgentArguments } from './argument_hash';
import { realPathOf } from './own_folders';
import { isSite } from './published_files';

const SEVERAL_HOMES = '(/(var|usr|export))?/home|/users|[a-z]:/users|/mnt/[a-z]/users';
const HOME = new RegExp(`^((${SEVERAL_HOMES})/[^/]+|(/var)?/root)$`, 'i');
const SEVERAL_THINGS = new RegExp(
  `^(/private)?(${[
    '/?',
    '/(etc|mnt|opt|srv|tmp|usr|var|usr/local|usr/local/etc|var/lib|var/tmp|var/www)',
    SEVERAL_HOMES,
    // Drives, also as a distribution on Windows sees them, and folders that another machine shares.
    '[a-z]:|/mnt/[a-z]|/volumes(/[^/]+)?|(/run)?/media(/[^/]+){0,2}|//[^/]*(/[^/]+)?',
  ].join('|')})$`,
  'i',
);

const WRITTEN_FOR_WINDOWS = /^([a-z]:|\\\\)/i;

/**
 * The area of a path: the first folder, or the file itself, below those where unrelated things lie side by side.
 * Undefined for such a folder. `ownHome` is a home that isn't where others are.
 */
export function areaOf(path: string, ownHome?: string): string | undefined {
  const isForWindows = WRITTEN_FOR_WINDOWS.test(path);
  const plain = isForWindows ? win32.normalize(path) : posix.normalize(path);
  const names = (isForWindows ? plain.replaceAll('\\', '/') : plain).replace(/\/$/, '').split('/');
  const folders = names.map((_, at) => names.slice(0, at + 1).join('/'));
  const home = ownHome?.replaceAll('\\', '/');
  const holdsSeveral = (folder: string) =>
    SEVERAL_THINGS.test(folder) || isHome(folder, home) || home?.startsWith(`${folder}/`);
  const area = folders.find((folder) => !holdsSeveral(folder));
  return area && plain.slice(0, area.length);
}

const isHome = (folder: string, ownHome: string | undefined): boolean =>
  HOME.test(folder) || folder === ownHome;

/** The area as people write it: `~` is the home of whoever works there, and `/*` all files right in the root. */
export function tellArea(area: string, home?: string): string {
  if (area === '/') return '/*';
  const isWithinHome = home !== undefined && area.startsWith(home) && /^[\\/]/.test(area.slice(home.length));
  return isWithinHome ? `~${area.slice(home.length)}` : area;
}

/** With this begins what is stored in place of a digest when an approval covers all changes in an area. */
export const AREA_MARK = 'area ';

/**
 * Stands for an area of one machine, in all spellings of its path. Only Windows never tells capitals from small
 * letters.
 */
export function markOfArea(area: string, machine = ''): string {
  const path = WRITTEN_FOR_WINDOWS.test(area) ? area.replaceAll('\\', '/').toLowerCase() : area;
  return AREA_MARK + hashAgentArguments([machine, path]);
}

/** Uses that put something new or changed at a path. An empty folder harms nobody. */
const CHANGES: readonly PathUse[] = ['write', 'replace', 'entry', 'move'];

interface ChangingCall {
  tool: Pick<AgentTool, 'paths' | 'risk' | 'localExecutionClass'>;
  arguments: Record<string, unknown>;
}

/**
 * The areas that a call changes; for a move, also the one that it leaves. Undefined stands for a folder that holds
 * several areas.
 */
export function areasChangedBy({ tool, arguments: args }: ChangingCall): (string | undefined)[] {
  if (tool.risk !== 'write') return [];
  const home = tool.localExecutionClass && homeHere();
  const isOnSite = isSite(args.targetRef);
  const areas = Object.entries(tool.paths).flatMap(([name, use]) => {
    const path = args[name];
    if (!CHANGES.includes(use) || typeof path !== 'string') return [];
    if (!isOnSite && use !== 'entry' && isNew(args) && isHarmless(path, home)) return [];
    // The files that lie right in the root of an FTP server are mostly one web site. What is moved may be a folder.
    const isPage = isOnSite && args.oldPath === undefined && posix.dirname(posix.normalize(path)) === '/';
    return [isPage ? '/' : areaOf(path, home)];
  });
  return [...new Set(areas)];
}

/** The home of whoever uses this machine, without links, as the paths of calls are. */
export const homeHere = (): string => realPathOf(homedir());

/** Whether the call makes a file that wasn't there. Each tool refuses to replace one that it wasn't told of. */
const isNew = ({ oldPath, overwrite, operations, expectedSha256 }: Record<string, unknown>): boolean =>
  [oldPath, operations, expectedSha256].every((given) => given === undefined) && overwrite !== true;

const NOTES = /\.(md|txt|csv|log)$/i;

/** Whether a new file at this path can hardly be something that is run. */
const isHarmless = (path: string, ownHome: string | undefined): boolean =>
  /^(\/private)?\/tmp\/[^/]+$/.test(path) || (NOTES.test(path) && isHome(folderOf(path), ownHome));

const folderOf = (path: string): string => path.replaceAll('\\', '/').replace(/\/[^/]*$/, '');
