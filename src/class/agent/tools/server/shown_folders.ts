/**
 * What a web server gives to everybody can have any name: only its settings tell. Where nobody was asked, no file comes to
 * such a folder from elsewhere, and no new settings show a folder that holds secrets.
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

/** For what comes from elsewhere, also out of the model's head. */
export async function refusePublicPlace(context: AgentToolContext, from: string, to: string): Promise<void> {
  if (posix.dirname(from) === posix.dirname(to)) return;
  const shown = foldersShownBy(await look(context, LIST_SHOWN));
  if (shown.some((folder) => isWithin(to, folder) && !isWithin(from, folder)))
    throw heldBack('AGENT_SHOWN_TO_ALL');
}

/** What a project keeps to itself lies near its top, perhaps among a million pictures. */
const MOST_LEVELS = 3;
const FOR_VISITORS = String.raw`\.(jpe?g|png|gif|svg|webp|ico|mp[34]|pdf|html?|css|js|map|woff2?|php)$`;
/** To look at each takes some microseconds. */
const MOST_FILES = 2000;
const CLOSED = /\.(sql|dump|sqlite3?|db|mdb|bak)(\.\w+)?$|\/\.(git|svn)$/i;

/** For new settings: a folder that they show may hold what its project keeps to itself. */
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
