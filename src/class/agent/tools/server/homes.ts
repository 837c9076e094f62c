/** Homes lie anywhere, and nobody logs in any more whose home has another name, or rights that `sshd` distrusts. */

import { Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import type { AgentToolContext } from '../tool';
import { aboutPath, REAL_PATH } from './server_file';
import { failureOf, lookOnServer } from './server_tool';

/** Prints whose homes a folder is or holds, of those who can log in. */
const homesScript = `[ -d "$path" ] || exit 0
{ getent passwd 2>/dev/null || cat /etc/passwd; echo "$(id -un):::::$HOME:"; } |
while IFS=: read -r name password uid group about home shell; do
case $shell in */nologin | */false | */sync | */halt | */shutdown) continue ;; esac
case $home/ in "$path"/*) printf '%s\\n' "$name" ;; esac
done | sort -u | head -n 5 | paste -s -d ' ' -`;

/** Where links are followed, a path with one in it is refused: of what it leads to nobody has heard. */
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

/** For what nobody was asked about. */
export async function requireNoHome(context: AgentToolContext, path: string): Promise<void> {
  const owners = await findHomes(context, path);
  if (owners) throw new Refusal(say('AGENT_HOME_OF', { owners }));
}

/** Its owner must get in, and nobody else may write there, or `sshd` takes no key from it. */
export const keepsPeopleOut = (mode: number): boolean => (mode & 0o500) !== 0o500 || (mode & 0o022) !== 0;
