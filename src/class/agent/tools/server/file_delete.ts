/*
 * Builds and runs the shell script that deletes one plain file or one empty folder on a Linux
 * host. A first look reports the size, change time and inode of the entry as one string. When the
 * deletion is given that string, the script compares it with a fresh `stat` and ends with 75 if
 * they differ, so a file that was replaced in between stays. Both steps check the path in
 * `buildFileDeleteCommand`, so a path that one refuses is refused by the other too.
 */
import { Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import type { AgentFindings } from '../../../../types/agent_findings';
import { shellWord } from '../../../server/shell_word';
import { findingsOf } from '../findings';
import { schemaOf } from '../schema';
import { withWayBack } from '../way_back';
import { aboutPath } from './server_file';
import { giveUp } from './server_script';
import { executeAgentCommand, failureOf, lookOrRefuse, serverTool } from './server_tool';

const MAX_PATH_CHARS = 900;

export const fileDeleteTool = serverTool({
  definition: {
    name: 'file_delete',
    description: '删除 Linux 主机上的普通文件或空目录，不允许符号链接、根路径或递归删除',
    parameters: schemaOf({ path: { type: 'string', minLength: 1, maxLength: MAX_PATH_CHARS } }, ['path']),
  },
  paths: { path: 'entry' },
  version: '1.0.0',
  risk: 'destructive',
  approvalScopes: ['once'],
  timeoutMs: 20_000,
  capability: 'file.delete',
  // Deletes nothing: of the built command just the checked path is used. The script ends with 66
  // if there is no such entry, and with 65 if a folder still holds something.
  async look(context, args) {
    const { path } = buildFileDeleteCommand(args.path);
    const script = `${aboutPath(path)}
[ -e "$path" ] || [ -L "$path" ] || ${giveUp(66, 'AGENT_FILE_MISSING')}
[ -L "$path" ] || [ ! -d "$path" ] || [ -z "$(ls -A "$path")" ] || ${giveUp(65, 'AGENT_DELETE_NOT_EMPTY')}
${stateOf('"$path"')}`;
    const state = (await lookOrRefuse(context, script)).trim();
    // From "120 1700000000 42" this takes 120 bytes and the time in seconds, hence the factor of
    // 1000 below. The inode stays in `state`, which is kept whole for the later comparison.
    const [size, modified] = state.split(' ').map(Number);
    return { state, sizeBytes: size, modifiedAt: new Date(Number(modified) * 1000).toISOString() };
  },
  async execute(context, args) {
    const { path, command } = buildFileDeleteCommand(args.path, findingsOf(args));
    const execution = await executeAgentCommand(context, command, { timeoutMs: 15_000, runsToEnd: true });
    // A cut output counts as a failure, whatever the exit code was.
    const error = execution.truncated ? say('AGENT_DELETE_TRUNCATED') : failureOf(execution);
    return { ok: !error, data: withWayBack({ path, execution }), ...(error && { error }) };
  },
});

/** Prints size, time and inode of a file. While they stay the same, so does the file. */
const stateOf = (path: string) => `stat -c '%s %Y %i' ${path}`;

/**
 * This must come after the script's `cd`, as `$name` is relative to the parent folder. The shell
 * drops the line break that ends the output of `stat`, which is why `look` trims its copy.
 */
const requireState = ({ state }: AgentFindings, path: string) =>
  `[ "$(${stateOf('"$name"')})" = ${shellWord(String(state))} ] || ${giveUp(75, 'AGENT_FOUND_CHANGED', path)}`;

export function buildFileDeleteCommand(path: unknown, found?: AgentFindings) {
  if (typeof path !== 'string' || !/^\/[^\0\r\n]*$/.test(path) || path.length > MAX_PATH_CHARS)
    throw new Refusal(say('AGENT_DELETE_PATH_INVALID'));
  const [, ...names] = path.split('/');
  // The root "/" splits into two empty strings and is refused here, as are "/a/", "/a//b" and
  // "/a/../b".
  if (names.some((name) => ['', '.', '..'].includes(name))) throw new Refusal(say('AGENT_DELETE_PATH_PLAIN'));
  const end = path.lastIndexOf('/');
  // For "/srv/a.txt" the parent is "/srv"; for "/a.txt" the slice is empty and the parent is "/".
  const parent = path.slice(0, end) || '/';
  // The script changes into the folder and deletes from there, so that no link in the path can lead to a file
  // that nobody has approved.
  const command = `${aboutPath(path)}
parent=${shellWord(parent)}
name=./${shellWord(path.slice(end + 1))}
[ -e "$path" ] || [ -L "$path" ] || ${giveUp(66, 'AGENT_DELETE_MISSING')}
cd -P -- "$parent" || exit
[ "$(pwd -P)" = "$parent" ] || ${giveUp(65, 'AGENT_DELETE_LINK_IN_PATH')}
[ ! -L "$name" ] || ${giveUp(65, 'AGENT_DELETE_LINK')}
${found ? requireState(found, path) : ''}
if [ -f "$name" ]; then type=file; rm -- "$name" || exit
elif [ -d "$name" ]; then type=empty_directory; rmdir -- "$name" || exit
else ${giveUp(65, 'AGENT_DELETE_KIND')}; fi
[ ! -e "$name" ] && [ ! -L "$name" ] || ${giveUp(75, 'AGENT_DELETE_STILL_THERE')}
printf 'status=deleted\\ntype=%s\\n' "$type"`;
  return { path, command };
}
