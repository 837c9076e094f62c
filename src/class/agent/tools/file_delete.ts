/*
 * Removes one regular file or one empty directory on a server through a shell script. The path is
 * checked and put into the script by buildFileDeleteCommand, and execute runs that script and
 * turns its outcome into ok, data and error. The script looks at the entry before it removes it
 * and again afterwards.
 */
import { Refusal } from '../../../common/errors';
import { aboutPath } from './server_file';
import { giveUp } from './server_script';
import { executeAgentCommand, failureOf, serverTool } from './server_tool';

const MAX_PATH_CHARS = 900;

export const fileDeleteTool = serverTool({
  definition: {
    name: 'file_delete',
    description: '删除 Linux 主机上的普通文件或空目录，不允许符号链接、根路径或递归删除',
    parameters: {
      type: 'object',
      properties: { path: { type: 'string', minLength: 1, maxLength: MAX_PATH_CHARS } },
      required: ['path'],
      additionalProperties: false,
    },
  },
  version: '1.0.0',
  risk: 'destructive',
  approvalScopes: ['once'],
  timeoutMs: 20_000,
  capability: 'file.delete',
  async execute(context, args) {
    const { path, command } = buildFileDeleteCommand(args.path);
    const execution = await executeAgentCommand(context, command, { timeoutMs: 15_000, runsToEnd: true });
    // Cut output counts as an error by itself, so failureOf isn't asked then.
    const error = execution.truncated
      ? 'delete output was truncated; remote state is unknown'
      : failureOf(execution);
    return { ok: !error, data: { path, execution }, ...(error && { error }) };
  },
});

export function buildFileDeleteCommand(path: unknown) {
  if (typeof path !== 'string' || !/^\/[^\0\r\n]*$/.test(path) || path.length > MAX_PATH_CHARS)
    throw new Refusal('path is invalid');
  // The part before the first slash is dropped. A lone / leaves one empty name and is refused
  // below, as are /a//b and /a/.
  const [, ...names] = path.split('/');
  if (names.some((name) => ['', '.', '..'].includes(name)))
    throw new Refusal('path must be a non-root canonical path');
  // The -L test comes first because -e and -f follow links: a dangling link would otherwise be
  // reported as missing.
  const command = `${aboutPath(path)}
[ ! -L "$path" ] || ${giveUp(65, 'refusing symbolic link')}
[ -e "$path" ] || ${giveUp(66, 'path does not exist')}
if [ -f "$path" ]; then type=file; rm -- "$path" || exit
elif [ -d "$path" ]; then type=empty_directory; rmdir -- "$path" || exit
else ${giveUp(65, 'only regular files or directories are supported')}; fi
[ ! -e "$path" ] && [ ! -L "$path" ] || ${giveUp(75, 'path still exists after delete')}
printf 'status=deleted\\ntype=%s\\n' "$type"`;
  return { path, command };
}
