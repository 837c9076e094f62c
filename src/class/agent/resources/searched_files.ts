/**
 * What all searches in files have in common, whether on servers, over FTP, here or in WSL: what they look
 * into, and how they tell what they have left out.
 */
import { say } from '../../../common/say';

/**
 * Longer files aren't searched. The limit is high because of logs, where what is looked for may stand only
 * once.
 */
export const MAX_SEARCHED_MIB = 64;

/**
 * The names of logs, as patterns for `find` and Python. A log that was emptied while a program writes to it
 * begins with many NULs, and counts as text all the same.
 */
export const LOG_NAMES = ['*log', '*log.[0-9]*', '*log-[0-9]*', '*.out', '*.err', 'messages*'];
/** The names of packed files. They aren't searched, so the result names them. */
export const PACKED_NAMES = 'gz tgz bz2 xz zst lz4 zip 7z rar journal'
  .split(' ')
  .map((ending) => `*.${ending}`);
/** The names of older, packed logs, which are the likeliest to hold what is looked for. */
export const PACKED_LOG_NAMES = [
  ...['gz', 'bz2', 'xz', 'zst'].flatMap((ending) =>
    ['*log', '*log.*', '*log-*', 'messages*'].map((name) => `${name}.${ending}`),
  ),
  '*.journal',
];

const matching = (names: readonly string[]) => {
  const patterns = names.map((name) => name.replaceAll('.', '\\.').replaceAll('*', '.*'));
  return new RegExp(`^(${patterns.join('|')})$`, 'i');
};
const log = matching(LOG_NAMES);
const packed = matching(PACKED_NAMES);
const packedLog = matching(PACKED_LOG_NAMES);

export const isPacked = (name: string): boolean => packed.test(name);
export const isLog = (name: string): boolean => log.test(name) && !isPacked(name);

/** Signs that a query was meant as a pattern. */
const IN_PATTERNS = /\.[*+]|\w\|\w|^\^|\\[bdsw.]|\[\^?.-.*\]/;

/**
 * Queries are searched as they are written. A pattern then finds nothing, which would look as if there were
 * nothing.
 */
export const patternHint = (query: string, isFound: boolean): { hint?: string } =>
  !isFound && IN_PATTERNS.test(query) ? { hint: say('AGENT_QUERY_IS_PLAIN') } : {};

/** So many paths are enough to tell where to look next. */
export const MAX_TOLD_PATHS = 20;

/**
 * Files that belong to the system. Hundreds of links in `/etc` lead to them, and would hide the few that
 * somebody has made.
 */
export const SYSTEM_FILES = '^/(usr/(?!local/)|lib(64)?/|proc/)';
const ofSystem = new RegExp(SYSTEM_FILES);
export const isOfSystem = (path: string): boolean => ofSystem.test(path);

/**
 * All that a search has passed over, with the likeliest places first, since only some are told: packed files
 * that are no logs stand behind the others, and what links lead to behind all.
 */
export function likeliestFirst(passedOver: readonly string[], linked: readonly string[]): string[] {
  const isUnlikely = (path: string) => {
    const name = path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1);
    return isPacked(name) && !packedLog.test(name);
  };
  const likely = passedOver.filter((path) => !isUnlikely(path));
  const made = linked.filter((path) => !isOfSystem(path));
  return [...likely, ...passedOver.filter(isUnlikely), ...made, ...linked.filter(isOfSystem)];
}

/** If there are more paths, the list ends with an ellipsis. */
export const tellNotSearched = (paths: readonly string[]): { notSearched?: string[] } => {
  if (paths.length === 0) return {};
  const told = paths.slice(0, MAX_TOLD_PATHS);
  return { notSearched: paths.length > told.length ? [...told, '…'] : told };
};
