import { isSha256 } from '../../../common/digest';
import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { isPlainRecord } from '../../../rules/records';
import { shellWord } from '../../server/shell_word';
import { encodeText, parseEncoding } from '../../storage/encoded_text';
import { heldBack } from '../policy/programs';
import { isServed } from '../policy/published_files';
import { redactAgentText } from '../policy/redaction';
import { agentResourceRefKey } from '../policy/resource_refs';
import { sha256Of } from '../resources/file_content';
import { validateOverwrite, validateResourcePath } from '../resources/file_input';
import { changedSince, findingsOf, readApprovedText, showFile } from './findings';
import { findHarm, holdBackHarm } from './held_back';
import {
  BETWEEN_FILES,
  FILE_PATH,
  FILE_REF,
  type FileRef,
  keepText,
  parseFileRef,
  readResource,
  requireCapability,
} from './resource_texts';
import { schemaOf } from './schema';
import { lookAtFile } from './seen_files';
import { findReplaced, writeCopy } from './server/copied_file';
import { replaceFile } from './server/file_write';
import { SSH_FILE_WRITE_MAX_BYTES } from './server/file_write_script';
import { AS_ROOT, executeAgentCommand } from './server/server_tool';
import { readShownText } from './server/whole_text';
import type { AgentTool, AgentToolContext } from './tool';
import { withWayBack } from './way_back';

/** Longer texts aren't compared with the old one: the card shows only the new text, part by part. */
const MAX_COMPARED_BYTES = 512 * 1024;

export const resourceCopyTool: AgentTool = {
  ...BETWEEN_FILES,
  definition: {
    name: 'resource_copy',
    description:
      '把一个文本文件复制到另一处，可跨服务器和 FTP，复制到服务器时最大 1 MiB；二进制或更大的文件请用户在文件面板中传输。新文件沿用源文件的权限，用 file_delete 撤销；覆盖服务器上的文件时，用返回的 changeId 和 file_rollback 撤销。配置检查失败会自动回滚。',
    parameters: schemaOf(
      {
        sourceRef: FILE_REF,
        sourcePath: FILE_PATH,
        destinationRef: FILE_REF,
        destinationPath: FILE_PATH,
        overwrite: { type: 'boolean' },
        asRoot: AS_ROOT,
      },
      ['sourceRef', 'sourcePath', 'destinationRef', 'destinationPath'],
    ),
  },
  refs: ['sourceRef', 'destinationRef'],
  paths: { sourcePath: 'read', destinationPath: 'replace' },
  risk: 'write',
  timeoutMs: 120_000,
  requiredCapabilities: ['file.read', 'file.write'],
  capabilityMatch: 'across_bound_resources',
  async look(context, args) {
    const copy = readCopy(context, args);
    const { content: text, encoding } = await readResource(...sourceOf(context, copy));
    const bytes = Buffer.from(text);
    requireRoom(copy, bytes);
    // Once the model has read a secret, the path could carry it to the other machine, so nothing is asked
    // there before the yes.
    const { replaced, readText } = context.mayTell(copy.to) ? await lookAtDestination(context, copy) : {};
    const harm = context.mayTell(copy.to) ? await findHarmOfCopy(context, copy, text) : {};
    const before = bytes.length <= MAX_COMPARED_BYTES ? await readText?.() : undefined;
    return {
      sha256: await sha256Of(bytes),
      encoding,
      rights: await readRights(context, copy),
      replaced,
      ...harm,
      files: [await showFile(context, { path: copy.destination, before, after: text })],
    };
  },
  async execute(context, args) {
    const copy = readCopy(context, args);
    const found = findingsOf(args);
    // The text that the person has read is copied, even if the source has changed since.
    const known = found && {
      content: await readApprovedText(context, found),
      encoding: parseEncoding(found.encoding) ?? 'utf-8',
    };
    const [side, ref, path] = sourceOf(context, copy);
    const { text, ...source } = await keepText(side, { ref, path, type: 'resource_copy_source', known });
    if (context.isUnasked && tellsSecret(copy, text)) throw heldBack('AGENT_TELLS_SECRET');
    await holdBackHarm(onServer(context, copy.to), arrivalOf(copy, text));
    const { encoding } = source;
    // A text that is written in the encoding in which it was read has the same bytes as before.
    const bytes = await encodeText(text, encoding);
    requireRoom(copy, bytes);
    // The size and digest are those of the file. The stored text has others, as it is in another encoding.
    const file = { ...source, bytes: bytes.length, sha256: await sha256Of(bytes) };
    const told = (destination: object) => ({ source: file, destination: { ref: copy.to, ...destination } });
    const { replaced } = await lookAtDestination(context, copy);
    if (found?.replaced !== undefined && found.replaced !== replaced) throw changedSince(copy.destination);
    if (copy.to.kind === 'ftp') {
      const { to, destination, overwrite } = copy;
      const overwriting = { overwrite, ...(isSha256(replaced) && { expectedSha256: replaced }) };
      const upload = [context, to, 'file.write', destination, bytes, overwriting] as const;
      return { ok: true, data: told(withWayBack(await context.executionRouter.upload(...upload))) };
    }
    if (replaced) {
      const change = { path: copy.destination, expectedSha256: replaced, content: text };
      const { data, ...result } = await replaceFile(onServer(context, copy.to), change, { encoding });
      return { ...result, data: told({ ...(isPlainRecord(data) && data), canBeUndone: result.ok }) };
    }
    const rights = String((found ? found.rights : await readRights(context, copy)) ?? '');
    const written = await writeCopy(onServer(context, copy.to), { path: copy.destination, bytes, rights });
    return { ok: true, data: told(withWayBack(written)) };
  },
};

const isSame = (one: FileRef, other: FileRef) => agentResourceRefKey(one) === agentResourceRefKey(other);

/** No `before` is given: a copy that would replace a file is always asked about. */
const arrivalOf = ({ from, source, to, destination: path }: Copy, text: string) => ({
  path,
  text,
  from: isSame(from, to) ? source : '/',
});

async function findHarmOfCopy(context: AgentToolContext, copy: Copy, text: string): Promise<object> {
  if (context.isUnasked && tellsSecret(copy, text)) return { harm: say('AGENT_TELLS_SECRET') };
  return findHarm(onServer(context, copy.to), arrivalOf(copy, text));
}

interface Copy {
  from: FileRef;
  source: string;
  to: FileRef;
  destination: string;
  overwrite: boolean;
}

/** Longer texts are no settings, and searching them for passwords takes time. */
const MAX_SETTINGS_CHARS = 64 * 1024;

/** Whether the copy would let more people read a password in the text, whatever the file is called. */
function tellsSecret({ from, to, destination }: Copy, text: string): boolean {
  if ((isSame(from, to) && !isServed(destination)) || text.length > MAX_SETTINGS_CHARS) return false;
  return redactAgentText(text) !== text;
}

/** Checks all that can be checked before anything is read. */
function readCopy(context: AgentToolContext, args: Record<string, unknown>): Copy {
  const from = parseFileRef(args.sourceRef, 'sourceRef');
  const to = parseFileRef(args.destinationRef, 'destinationRef');
  requireCapability(context, from, 'file.read');
  requireCapability(context, to, 'file.write');
  if (isSame(from, to) && args.sourcePath === args.destinationPath) throw new Refusal(say('AGENT_COPY_SAME'));
  const source = validateResourcePath(args.sourcePath);
  const destination = validateResourcePath(args.destinationPath);
  if (destination === '/') throw new Refusal(say('AGENT_COPY_ROOT'));
  return { from, source, to, destination, overwrite: validateOverwrite(args.overwrite) };
}

const onServer = (context: AgentToolContext, ref: FileRef): AgentToolContext => ({
  ...context,
  targetRef: ref,
  terminalId: ref.connectionId,
  requiredCapabilities: ['file.write'],
});

/**
 * A yes to act as root holds only for the server that is written to, so the source is read as root only
 * there.
 */
function sourceOf(context: AgentToolContext, { from, to, source }: Copy) {
  return [{ ...context, asRoot: context.asRoot === true && isSame(from, to) }, from, source] as const;
}

interface Replaced {
  /**
   * The digest of the file that would be replaced, or another mark by which it is known. Empty if there is
   * none.
   */
  replaced?: string;
  /** Gives undefined if the old file isn't text. */
  readText?(): Promise<string | undefined>;
}

async function lookAtDestination(
  context: AgentToolContext,
  { to, destination, overwrite }: Copy,
): Promise<Replaced> {
  if (to.kind === 'ftp') {
    if (!overwrite) return {};
    const limits = { maxBytes: MAX_COMPARED_BYTES };
    const now = await readResource(context, to, destination, limits).catch(() => undefined);
    if (now) return { replaced: now.sha256, readText: async () => now.content };
    // A file that is long or isn't text is known by its size and time.
    const found = await lookAtFile({ ...context, targetRef: to }, destination).catch(() => undefined);
    return { replaced: found?.state ?? '' };
  }
  const side = onServer(context, to);
  const replaced = await findReplaced(side, destination, overwrite);
  const readText = async () => (await readShownText(side, destination))?.content;
  return { replaced, ...(replaced && { readText }) };
}

/** The rights of the source as octal digits without special bits. Empty if the server doesn't tell them. */
async function readRights(context: AgentToolContext, copy: Copy): Promise<string> {
  const [login, from, source] = sourceOf(context, copy);
  const side = { ...login, targetRef: from, requiredCapabilities: ['file.read'] as const };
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
  if (to.kind === 'terminal' && length > SSH_FILE_WRITE_MAX_BYTES)
    throw new Refusal(say('AGENT_COPY_TOO_LARGE', { max: SSH_FILE_WRITE_MAX_BYTES }));
}
