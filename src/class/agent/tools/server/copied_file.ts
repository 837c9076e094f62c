/** Writes a copied file to the server that it goes to. */
import { randomUUID } from 'node:crypto';
import { posix } from 'node:path';
import { Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import { shellWord } from '../../../server/shell_word';
import { sha256Of } from '../../resources/file_content';
import type { AgentToolContext } from '../tool';
import { CONFIG_CHECKS, WITH_ADMIN_COMMANDS } from './config_checks';
import { aboutPath, DIGEST, IN_FOLDER } from './server_file';
import { giveUp, requireCommands } from './server_script';
import { executeAgentCommand, failureOf, lookOrRefuse } from './server_tool';

/** A file of any length may lie where the copy goes. */
const DIGEST_MS = 30_000;

/** The SHA-256 of the file that a copy would replace; empty if there is none. */
export async function findReplaced(
  context: AgentToolContext,
  path: string,
  overwrite: boolean,
): Promise<string> {
  return (await lookOrRefuse(context, digestScript(path, overwrite), DIGEST_MS)).trim();
}

const digestScript = (path: string, overwrite: boolean) => `${aboutPath(path)}
${IN_FOLDER}
[ -e "$path" ] || exit 0
${overwrite ? `[ -f "$path" ] || ${giveUp(65, 'AGENT_COPY_NO_PLAIN_FILE')}` : giveUp(73, 'AGENT_COPY_TAKEN')}
${DIGEST}
digest <"$path"`;

interface NewCopy {
  path: string;
  bytes: Buffer;
  /** The rights of the source as three octal digits, or any other text if they aren't known. */
  rights: string;
}

export async function writeCopy(context: AgentToolContext, copy: NewCopy) {
  const { path, bytes } = copy;
  const sha256 = await sha256Of(bytes);
  const limits = { timeoutMs: 30_000, maxOutputChars: 24_000, runsToEnd: true };
  const execution = await executeAgentCommand(context, writeScript(copy, sha256), limits);
  if (execution.truncated) throw new Refusal(say('AGENT_COPY_TRUNCATED'));
  const failure = failureOf(execution, { ended: 'terminal destination exited with' });
  if (failure) throw new Refusal(failure);
  return { path, bytesWritten: bytes.length, sha256, overwritten: false };
}

/** Somebody else may have taken the name meanwhile. Some versions of `mv` call that a success. */
const TAKE_FREE_NAME = `mv -n "$temp" "$path" || [ -e "$path" ] || exit
[ ! -e "$temp" ] || ${giveUp(73, 'AGENT_COPY_TAKEN')}`;

/**
 * The copy gets the rights of its source, so that a web server, say, can read it as well. It also gets the
 * owner of its folder, which only root can give it.
 */
const takeRights = (rights: string) => `chown "$(stat -c %u:%g "\${path%/*}/")" "$temp" 2>/dev/null
chmod ${/^[0-7]{3}$/.test(rights) ? rights : '"$(printf %o $((0666 & ~mask)))"'} "$temp" || exit`;

/**
 * Settings that their program refuses are removed again: they would keep it from its next start, perhaps
 * months later.
 */
const checkSettings = (sha256: string) => `checker=$(reader_of "$path")
[ -z "$checker" ] || check "$checker" >/dev/null || checker=
${TAKE_FREE_NAME}
if [ "$checker" ]; then
said=$(check "$checker") || {
[ "$(digest <"$path")" != ${sha256} ] || rm -f -- "$path"
printf '%s\\n%s\\n' AGENT_CHECK_ROLLED_BACK "$said" >&2
exit 78
}
fi`;

/** The temporary file beside the copy. Programs that read all files of a folder skip such names. */
const besides = (path: string) => `${posix.dirname(path)}/.agent-copy-${randomUUID()}~`;

const writeScript = ({ path, bytes, rights }: NewCopy, sha256: string) => `${aboutPath(path)}
temp=${shellWord(besides(path))}
${IN_FOLDER}
[ ! -e "$path" ] || ${giveUp(73, 'AGENT_COPY_TAKEN')}
${requireCommands('base64')}
${DIGEST}
trap 'rm -f "$temp"' EXIT
trap 'exit 143' HUP INT TERM
mask=$(umask)
umask 077
printf %s ${shellWord(bytes.toString('base64'))} | base64 -d >"$temp" || exit
[ "$(digest <"$temp")" = ${sha256} ] || ${giveUp(74, 'AGENT_COPY_DIFFERS')}
trap '' HUP INT TERM
${takeRights(rights)}
${WITH_ADMIN_COMMANDS}
${CONFIG_CHECKS}
${checkSettings(sha256)}
[ -f "$path" ] && [ ! -L "$path" ] || ${giveUp(75, 'AGENT_COPY_NO_PLAIN_FILE')}`;
