/** What searches look into, and how they tell what they haven't: on servers, over FTP, here and in WSL. */
import { say } from '../../../common/say';

/** Logs are long, and what is looked for may stand in one alone. */
export const MAX_SEARCHED_MIB = 64;

/**
 * As `find` and Python match names. A log that was emptied under a program at work begins with many NULs, and is a text
 * all the same.
 */
export const LOG_NAMES = ['*log', '*log.[0-9]*', '*log-[0-9]*', '*.out', '*.err', 'messages*'];
/** Older logs. Nobody looks into them, so that they are told by name. */
export const PACKED_LOG_NAMES = ['gz', 'bz2', 'xz', 'zst'].flatMap((ending) =>
  ['*log', '*log.*', '*log-*', 'messages*'].map((name) => `${name}.${ending}`),
);

const matching = (names: readonly string[]) => {
  const patterns = names.map((name) => name.replaceAll('.', '\\.').replaceAll('*', '.*'));
  return new RegExp(`^(${patterns.join('|')})$`, 'i');
};
const log = matching(LOG_NAMES);
const packedLog = matching(PACKED_LOG_NAMES);

export const isPackedLog = (name: string): boolean => packedLog.test(name);
export const isLog = (name: string): boolean => log.test(name) && !isPackedLog(name);

/** What people write in a pattern. */
const IN_PATTERNS = /\.[*+]|\w\|\w|^\^|\\[bdsw.]|\[\^?.-.*\]/;

/** Words are looked for as they are written. A pattern finds nothing, which would look as if there were nothing. */
export const patternHint = (query: string, isFound: boolean): { hint?: string } =>
  !isFound && IN_PATTERNS.test(query) ? { hint: say('AGENT_QUERY_IS_PLAIN') } : {};

/** So many names tell where to look next. */
export const MAX_TOLD_PATHS = 20;

/** A last sign says that there are more. */
export const tellNotSearched = (paths: readonly string[]): { notSearched?: string[] } => {
  if (paths.length === 0) return {};
  const told = paths.slice(0, MAX_TOLD_PATHS);
  return { notSearched: paths.length > told.length ? [...told, '…'] : told };
};
