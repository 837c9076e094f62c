/** Tools that give the size or the digest of a server's file, but nothing of its text. */

import { Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import { schemaOf } from '../schema';
import { validateFilePath } from './arguments';
import { openRegularFile } from './server_file';
import { requireCommands } from './server_script';
import { answerOf, executeAgentCommand, serverTool } from './server_tool';

/**
 * `fixedReadTool` can be called above its place because function declarations are hoisted; a
 * `const` could not.
 */
export const fileCountTool = fixedReadTool(
  'file_count',
  '返回普通文件的行数和字节数，不返回文件内容。',
  20_000,
  buildFileCountCommand,
  parseFileCountOutput,
);

export const fileChecksumTool = fixedReadTool(
  'file_checksum',
  '计算普通文件的 SHA-256，不返回文件内容。',
  65_000,
  buildFileChecksumCommand,
  parseFileChecksumOutput,
);

/**
 * Joins a function that builds a command with the one that reads its output. The two must agree on
 * the exact text that is printed, as the parsers refuse everything else.
 */
function fixedReadTool(
  name: string,
  description: string,
  timeoutMs: number,
  run: (path: unknown) => { path: string; command: string },
  parse: (stdout: string) => object,
) {
  return serverTool({
    definition: {
      name,
      description,
      parameters: schemaOf({ path: { type: 'string' } }, ['path']),
    },
    paths: { path: 'look' },
    version: '1.0.0',
    risk: 'read',
    parallelSafe: true,
    timeoutMs,
    capability: 'file.read',
    async execute(context, args) {
      const { path, command } = run(args.path);
      // The command gets five seconds less than the tool: 15 of 20 for the count, 60 of 65 for the
      // digest.
      const execution = await executeAgentCommand(context, command, { timeoutMs: timeoutMs - 5000 });
      return answerOf(execution, (stdout) => ({ path, ...parse(stdout) }));
    },
  });
}

/**
 * `wc` reads the opened file as its input and so prints no name. The unquoted `$counts` is split
 * into lines and bytes, which `wc` prints in this order. A last line without a line break isn't
 * counted.
 */
export function buildFileCountCommand(path: unknown) {
  const file = validateFilePath(path);
  return {
    path: file,
    command: `${openRegularFile(file)}
counts=$(wc -l -c) || exit
set -- $counts
printf 'lines=%s\\nbytes=%s\\n' "$1" "$2"`,
  };
}

export function parseFileCountOutput(stdout: string) {
  // `map` also turns the whole match into NaN, which the leading comma skips. An empty file gives
  // 0 and 0, so the next check must ask for `undefined`, not for falsy values.
  const [, lines, bytes] = /^lines=(\d+)\nbytes=(\d+)\n?$/.exec(stdout)?.map(Number) ?? [];
  if (lines === undefined || bytes === undefined) throw new Refusal(say('AGENT_COUNTS_UNREADABLE'));
  // Above 2^53 - 1, a number may no longer be the one that was printed.
  if (!Number.isSafeInteger(lines) || !Number.isSafeInteger(bytes))
    throw new Refusal(say('AGENT_COUNTS_OUT_OF_RANGE'));
  return { lines, bytes };
}

/**
 * For its input `sha256sum` prints the digest, blanks and a dash; `%% *` cuts from the first blank
 * on. The backslash leaves that expansion to the shell instead of the template.
 */
export function buildFileChecksumCommand(path: unknown) {
  const file = validateFilePath(path);
  return {
    path: file,
    command: `${openRegularFile(file)}
${requireCommands('sha256sum')}
sha256=$(sha256sum) || exit
printf 'sha256=%s\\n' "\${sha256%% *}"`,
  };
}

export function parseFileChecksumOutput(stdout: string) {
  const [, checksum] = /^sha256=([0-9a-f]{64})\n?$/.exec(stdout) ?? [];
  if (!checksum) throw new Refusal(say('AGENT_DIGEST_UNREADABLE'));
  return { algorithm: 'sha256', checksum };
}
