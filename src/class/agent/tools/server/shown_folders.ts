/**
 * Any folder can be one that a web server shows to everybody: only its settings tell. If nobody was asked, no
 * file from elsewhere may be put in such a folder, and no new settings may show a folder that holds secrets.
 */
import { posix } from 'node:path';
import { shellWord } from '../../../server/shell_word';
import { isWithin } from '../../policy/own_folders';
import { mayBeSettings } from '../../policy/program_files';
import { heldBack } from '../../policy/programs';
import { isSensitiveFilePath } from '../../policy/sensitive_paths';
import { foldersShownBy } from '../../policy/server_settings';
import type { AgentToolContext } from '../tool';
import { SITE_SETTINGS } from './config_checks';
import { lookOnServer } from './server_tool';

const LIST_SHOWN = `grep -rhsiE '^[^#]*(root|alias|set|define)[[:space:]]' ${SITE_SETTINGS}`;

/**
 * Refuses to put a file into a folder that everybody can see, unless it comes from there. `from` is `/` for a
 * text that may repeat what the model has read elsewhere.
 */
export async function refusePublicPlace(context: AgentToolContext, from: string, to: string): Promise<void> {
  if (posix.dirname(from) === posix.dirname(to)) return;
  const shown = foldersShownBy(await look(context, LIST_SHOWN));
  if (shown.some((folder) => isWithin(to, folder) && !isWithin(from, folder)))
    throw heldBack('AGENT_SHOWN_TO_ALL');
}

/** The private files of a project lie near its top. Further down there may be a million pictures. */
const MOST_LEVELS = 3;
const FOR_VISITORS = String.raw`\.(jpe?g|png|gif|svg|webp|ico|mp[34]|pdf|html?|css|js|map|woff2?|php)$`;
/** Checking one name takes some microseconds. */
const MOST_FILES = 2000;
const CLOSED = /\.(sql|dump|sqlite3?|db|mdb|bak)(\.\w+)?$|\/\.(git|svn)$/i;

/** Refuses new settings that would show a folder with private files in it. */
export async function refuseShownSecrets(
  context: AgentToolContext,
  path: string,
  after: string,
  before?: string,
): Promise<void> {
  const shown = mayBeSettings(path) ? foldersShownBy(after, before) : [];
  if (shown.length === 0) return;
  const folders = shown.map(shellWord).join(' ');
  const below = `find ${folders} -maxdepth ${MOST_LEVELS} -name node_modules -prune -o -print 2>/dev/null |
grep -viE '${FOR_VISITORS}' | head -n ${MOST_FILES}`;
  const found = (await look(context, below)).split('\n').filter(Boolean);
  if (found.some((file) => CLOSED.test(file) || isSensitiveFilePath(file)))
    throw heldBack('AGENT_GRAVE_LINE');
}

async function look(context: AgentToolContext, command: string): Promise<string> {
  const limits = { maxOutputChars: 262_144 };
  return (await lookOnServer(context, `export LC_ALL=C\n${command}`, limits)).stdout;
}
