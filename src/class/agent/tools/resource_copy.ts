import { randomUUID } from 'node:crypto';
import { Refusal } from '../../../common/errors';
import { isPlainRecord } from '../../../rules/records';
import { shellWord } from '../../server/shell_word';
import { sha256Of } from '../resources/file_content';
import { validateOverwrite, validateResourcePath } from '../resources/file_input';
import { findingsOf, readApprovedText, showFile } from './findings';
import {
  BETWEEN_FILES,
  FILE_PATH,
  FILE_REF,
  type FileRef,
  keepText,
  parseFileRef,
  readText,
  requireCapability,
  requireTargetAmong,
} from './resource_texts';
import { schemaOf } from './schema';
import { aboutPath, DIGEST, REAL_PATH, TAKE_PLACE } from './server/server_file';
import { fieldsOf, giveUp, requireCommands } from './server/server_script';
import { executeAgentCommand, failureOf } from './server/server_tool';
import type { AgentTool, AgentToolContext } from './tool';
import { withWayBack } from './way_back';

/** The text is a part of the script that writes it. */
const MAX_SERVER_BYTES = 64 * 1024;

export const resourceCopyTool: AgentTool = {
  ...BETWEEN_FILES,
  definition: {
    name: 'resource_copy',
    description: '经后端有界文本中转，将一个已绑定文件资源复制到另一个已绑定资源',
    parameters: schemaOf(
      {
        sourceRef: FILE_REF,
        sourcePath: FILE_PATH,
        destinationRef: FILE_REF,
        destinationPath: FILE_PATH,
        overwrite: { type: 'boolean' },
      },
      ['sourceRef', 'sourcePath', 'destinationRef', 'destinationPath'],
    ),
  },
  paths: { sourcePath: 'read', destinationPath: 'replace' },
  risk: 'write',
  timeoutMs: 120_000,
  requiredCapabilities: ['file.read', 'file.write'],
  capabilityMatch: 'across_bound_resources',
  async look(context, args) {
    const copy = readCopy(context, args);
    const text = await readText(context, copy.from, copy.source);
    const bytes = Buffer.from(text);
    requireRoom(copy, bytes);
    return {
      sha256: await sha256Of(bytes),
      rights: await readRights(context, copy),
      files: [await showFile(context, { path: copy.destination, after: text })],
    };
  },
  async execute(context, args) {
    const copy = readCopy(context, args);
    const found = findingsOf(args);
    // What the person has read, whatever stands there by now.
    const content = found && (await readApprovedText(context, found));
    const kept = { ref: copy.from, path: copy.source, type: 'resource_copy_source', content };
    const { text, ...source } = await keepText(context, kept);
    const rights = found ? found.rights : await readRights(context, copy);
    const written = await write(context, { ...copy, rights: String(rights ?? '') }, Buffer.from(text));
    return { ok: true, data: { source, destination: { ref: copy.to, ...withWayBack(written) } } };
  },
};

interface Copy {
  from: FileRef;
  source: string;
  to: FileRef;
  destination: string;
  overwrite: boolean;
}

/** All that can be refused before anything is read. */
function readCopy(context: AgentToolContext, args: Record<string, unknown>): Copy {
  const from = parseFileRef(args.sourceRef, 'sourceRef');
  const to = parseFileRef(args.destinationRef, 'destinationRef');
  requireCapability(context, from, 'file.read');
  requireCapability(context, to, 'file.write');
  const isSameResource = from.kind === to.kind && from.connectionId === to.connectionId;
  if (isSameResource && args.sourcePath === args.destinationPath)
    throw new Refusal('source and destination must differ');
  // Whoever approves the call approves what it changes.
  requireTargetAmong(context, [to], 'resource_copy targetRef must identify destinationRef');
  const source = validateResourcePath(args.sourcePath);
  const destination = validateResourcePath(args.destinationPath);
  if (destination === '/') throw new Refusal('destination cannot be root directory');
  return { from, source, to, destination, overwrite: validateOverwrite(args.overwrite) };
}

/** Of the source, as octal digits without special bits; empty where nobody tells them. */
async function readRights(context: AgentToolContext, { from, source }: Copy): Promise<string> {
  const side = { ...context, targetRef: from, requiredCapabilities: ['file.read'] as const };
  if (from.kind === 'ftp') {
    const told = context.executionRouter.stat(side, from, 'file.read', source);
    const { permissions } = await told.catch((): Record<string, unknown> => ({}));
    return isPlainRecord(permissions)
      ? ['user', 'group', 'world'].map((who) => permissions[who]).join('')
      : '';
  }
  const script = `stat -c %a ${shellWord(source)}`;
  const { stdout } = await executeAgentCommand(side, script, { timeoutMs: 10_000 });
  const digits = stdout.trim();
  return digits === '' ? '' : digits.padStart(3, '0').slice(-3);
}

function requireRoom({ to }: Copy, { length }: Buffer): void {
  if (to.kind === 'terminal' && length > MAX_SERVER_BYTES)
    throw new Refusal(`terminal destination supports at most ${MAX_SERVER_BYTES} bytes`);
}

async function write(
  context: AgentToolContext,
  copy: Copy & { rights: string },
  bytes: Buffer,
): Promise<object> {
  const { to: ref, destination: path, overwrite, rights } = copy;
  requireRoom(copy, bytes);
  if (ref.kind === 'ftp')
    return context.executionRouter.uploadBuffer(context, ref, 'file.write', path, bytes, overwrite);
  const sha256 = await sha256Of(bytes);
  const execution = await executeAgentCommand(
    { ...context, targetRef: ref, requiredCapabilities: ['file.write'] },
    writeScript({ path, bytes, sha256, overwrite, rights }),
    { timeoutMs: 30_000, maxOutputChars: 24_000, runsToEnd: true },
  );
  if (execution.truncated) throw new Refusal('destination output was truncated; remote state is unknown');
  const failure = failureOf(execution, { ended: 'terminal destination exited with' });
  if (failure) throw new Refusal(failure);
  const overwritten = fieldsOf(execution.stdout).overwritten === 'true';
  return { path, bytesWritten: bytes.length, sha256, overwritten, execution };
}

const REGULAR_ONLY = `[ -f "$path" ] || ${giveUp(65, 'destination is not a regular file')}`;

/** Somebody else may have taken it meanwhile. Some versions of `mv` call that a success. */
const TAKE_FREE_NAME = `mv -n "$temp" "$path" || [ -e "$path" ] || exit
[ ! -e "$temp" ] || ${giveUp(73, 'destination exists')}`;

/**
 * As its source, a new file is read by whoever reads that: a web server, say. Only root can give it to the owner of its
 * folder, to whom it would belong otherwise.
 */
const takeRights = (rights: string) => `chown "$(stat -c %u:%g "\${path%/*}/")" "$temp" 2>/dev/null
chmod ${/^[0-7]{3}$/.test(rights) ? rights : '"$(printf %o $((0666 & ~mask)))"'} "$temp" || exit`;

interface Written {
  path: string;
  bytes: Buffer;
  sha256: string;
  overwrite: boolean;
  rights: string;
}

/** What is replaced stays the same file. */
const writeScript = ({ path, bytes, sha256, overwrite, rights }: Written) => `${aboutPath(path)}
temp=${shellWord(`${path}.agent-copy-${randomUUID()}`)}
${REAL_PATH}
[ ! -e "$path" ] || ${overwrite ? REGULAR_ONLY : giveUp(73, 'destination exists')}
${requireCommands('base64')}
${DIGEST}
${TAKE_PLACE}
trap 'rm -f "$temp" "$temp-copy"' EXIT
trap 'exit 143' HUP INT TERM
mask=$(umask)
umask 077
overwritten=false
printf %s ${shellWord(bytes.toString('base64'))} | base64 -d >"$temp" || exit
[ "$(digest <"$temp")" = ${sha256} ] || ${giveUp(74, 'written data differs')}
trap '' HUP INT TERM
if ${overwrite ? '[ -f "$path" ]' : 'false'}; then
overwritten=true
take_place "$temp" "$temp-copy" || exit
else
${takeRights(rights)}
${TAKE_FREE_NAME}
fi
[ -f "$path" ] && [ ! -L "$path" ] || ${giveUp(75, 'destination is not a regular file')}
printf 'status=written\\nsha256=${sha256}\\noverwritten=%s\\n' $overwritten`;
