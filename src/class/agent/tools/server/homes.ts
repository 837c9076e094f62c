/**
 * Finds the home folders at or below a path. If a home is renamed, or gets rights that `sshd` distrusts, its
 * owner can't log in any more.
 */

import { Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import type { AgentToolContext } from '../tool';
import { aboutPath, REAL_PATH } from './server_file';
import { failureOf, lookOnServer } from './server_tool';

/** Prints the accounts that can log in and have their home at or below `$path`. */
const homesScript = `[ -d "$path" ] || exit 0
{ getent passwd 2>/dev/null || cat /etc/passwd; echo "$(id -un):::::$HOME:"; } |
while IFS=: read -r name password uid group about home shell; do
case $shell in */nologin | */false | */sync | */halt | */shutdown) continue ;; esac
case $home/ in "$path"/*) printf '%s\\n' "$name" ;; esac
done | sort -u | head -n 5 | paste -s -d ' ' -`;

/**
 * `followsLinks` says that the call itself follows links. A path that leads through one is then refused, as
 * nobody was asked about the folder behind it.
 */
export async function findHomes(
  context: AgentToolContext,
  path: string,
  { followsLinks = false } = {},
): Promise<string | undefined> {
  const script = `${aboutPath(path)}\n${followsLinks ? REAL_PATH : ''}\n${homesScript}`;
  const execution = await lookOnServer(context, script);
  const failure = failureOf(execution);
  if (failure) throw new Refusal(failure);
  return execution.stdout.trim() || undefined;
}

/** Refuses a path with homes, for calls that nobody was asked about. */
export async function requireNoHome(context: AgentToolContext, path: string): Promise<void> {
  const owners = await findHomes(context, path);
  if (owners) throw new Refusal(say('AGENT_HOME_OF', { owners }));
}

/**
 * Whether a home with these rights keeps its owner out. If others may write to it, `sshd` accepts no key from
 * it.
 */
export const keepsPeopleOut = (mode: number): boolean => (mode & 0o500) !== 0o500 || (mode & 0o022) !== 0;
