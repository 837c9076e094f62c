/**
 * Tools for files on hosts and FTP servers that need no command: each call is one request of the server's
 * protocol.
 */

import { posix } from 'node:path';
import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import type { AgentCapability } from '../../../rules/agent_capabilities';
import { isPlainRecord } from '../../../rules/records';
import type { AgentFindings } from '../../../types/agent_findings';
import type { AgentResourceRef } from '../../../types/agent_resource';
import { mayBeSettings } from '../policy/program_files';
import {
  requireResourceTarget,
  validateOverwrite,
  validatePosixMode,
  validateResourcePath,
} from '../resources/file_input';
import { changedSince, findingsOf } from './findings';
import { findHarm, holdBackHarm } from './held_back';
import { parseFileRef, readResource } from './resource_texts';
import { schemaOf } from './schema';
import { lookAtFile, lookAtReplaced } from './seen_files';
import { findHomes, keepsPeopleOut, requireNoHome } from './server/homes';
import { requireTarget, serverTool } from './server/server_tool';
import type { AgentLookContext, AgentTool, AgentToolContext } from './tool';
import { assertAsShown, findUnaskedChanges, onServers } from './unasked_changes';
import { withWayBack } from './way_back';

const MAX_ENTRIES = 500;

export const PATH = { type: 'string', minLength: 1, maxLength: 4096, description: '远程绝对路径' };
const OVERWRITE = { type: 'boolean', description: '是否允许覆盖已有目标，默认 false' };

type Args = Record<string, unknown>;
type Call = (context: AgentToolContext, ref: () => AgentResourceRef, args: Args) => Promise<unknown>;

interface FileTool extends Pick<AgentTool, 'paths' | 'risk' | 'parallelSafe' | 'approvalScopes' | 'look'> {
  name: string;
  description: string;
  properties: Record<string, object>;
  /** The names of the properties that the model must give. */
  required?: string[];
  capability: AgentCapability;
  version?: string;
  timeoutMs?: number;
  /** Gives the data for the model. It calls `ref` only after it has checked the arguments. */
  call: Call;
}

const describe = ({ name, description, properties, required = [] }: FileTool) => ({
  definition: {
    name,
    description,
    parameters: schemaOf(properties, required),
  },
});

/**
 * Wraps a call as the tool's execute. The target is passed on as a function, so a call that
 * refuses its arguments has not yet asked for the target, and the kind given here is the one that
 * the target is checked against.
 */
const reach = (kind: 'terminal' | 'ftp', call: Call): Pick<AgentTool, 'execute'> => ({
  async execute(context, args) {
    const ref = () => requireResourceTarget(context.targetRef, kind, context.boundTargets);
    const data = await call(context, ref, args);
    // A call that resolves to undefined gives just `ok`, without a `data` key.
    return { ok: true, ...(data !== undefined && { data }) };
  },
});

/**
 * Optional fields are spread in only if they are set, so a tool without them has no such key at
 * all rather than one that holds undefined. The version and the 30 seconds are defaults that a
 * tool may override.
 */
const common = ({
  paths,
  risk,
  parallelSafe,
  approvalScopes,
  look,
  version = '1.0.0',
  timeoutMs = 30_000,
}: FileTool) => ({
  ...{ paths, risk, version, timeoutMs },
  ...(parallelSafe && { parallelSafe }),
  ...(approvalScopes && { approvalScopes }),
  ...(look && { look }),
});

const hostTool = (tool: FileTool): AgentTool =>
  serverTool({
    ...describe(tool),
    ...common(tool),
    capability: tool.capability,
    ...reach('terminal', tool.call),
  });

export const ftpTool = (tool: FileTool): AgentTool => ({
  ...describe(tool),
  ...common(tool),
  targetKinds: ['ftp'],
  requiredCapabilities: [tool.capability],
  ...reach('ftp', tool.call),
});

/**
 * Serves both file_list and ftp_list. A home folder told by the server goes through the same path
 * check as a path from the model.
 */
const list: Call = async (context, ref, args) => {
  const path = validateResourcePath(args.path ?? (await homeOf(context, ref())));
  const entries = await context.executionRouter.list(context, ref(), 'file.list', path);
  const total = entries.length;
  // Servers list their files in any order.
  const told = entries.toSorted(byName).slice(0, MAX_ENTRIES).map(asLine);
  // The total counts the entries before the cut. With 620 entries the model gets the first 500 by
  // name, total 620 and truncated true; with exactly 500, truncated is false.
  return { path, entries: told, total, truncated: total > MAX_ENTRIES };
};

/**
 * Compares UTF-16 units without regard to language, so "B" comes before "a". An entry that is no
 * plain record counts as having an empty name and sorts before the named ones.
 */
const byName = (one: unknown, other: unknown) => (nameOf(one) < nameOf(other) ? -1 : 1);
const nameOf = (entry: unknown) => (isPlainRecord(entry) ? String(entry.name) : '');

/**
 * The folder after the login, for a list without a path: on an FTP site nobody knows the way to the pages.
 */
async function homeOf(context: AgentToolContext, ref: AgentResourceRef): Promise<unknown> {
  // The request is made under the capability that the list tools themselves require, so a list
  // without a path needs no further one.
  return (await context.executionRouter.context(context, ref, 'file.list')).homeDirectory;
}

/**
 * Writes an entry as `ls -l` does. With a name for each field it would be four times as long, too long for
 * many folders.
 */
function asLine(entry: unknown): unknown {
  if (!isPlainRecord(entry)) return entry;
  const { name, longname, link } = entry;
  if (typeof longname !== 'string') return siteLine(entry);
  // If the line doesn't end with the name, nobody can tell where the name starts, so the whole
  // entry is given instead.
  if (typeof name !== 'string' || !longname.endsWith(` ${name}`)) return entry;
  // The name is cut off before runs of spaces are squeezed and is then put back untouched:
  // "-rw-r--r--   1 root   root  12 Jan  1 10:00 a  b" becomes "-rw-r--r-- 1 root root 12 Jan 1
  // 10:00 a  b", with both spaces in the name kept.
  return `${longname.slice(0, -name.length).replace(/ +/g, ' ')}${name}${link ? ` -> ${link}` : ''}`;
}

const TYPE_LETTERS: Record<string, string> = { file: '-', directory: 'd', symbolic_link: 'l' };
/**
 * The index is one octal digit, in which 4 is read, 2 is write and 1 is execute, so 6 gives "rw-".
 * The order of the entries must not change.
 */
const RIGHTS = ['---', '--x', '-w-', '-wx', 'r--', 'r-x', 'rw-', 'rwx'];

/** An FTP server may leave out rights, times and where a link leads. */
function siteLine({ type, permissions, sizeBytes, modifiedAt, rawModifiedAt, name, link }: Args): string {
  // User 6, group 4 and world 4 give "rw-r--r--". A value outside 0 to 7 finds no entry, and join
  // writes nothing for it.
  const rights = isPlainRecord(permissions)
    ? ['user', 'group', 'world'].map((who) => RIGHTS[Number(permissions[who])]).join('')
    : '';
  const facts = [
    `${TYPE_LETTERS[String(type)] ?? '?'}${rights}`,
    sizeBytes,
    modifiedAt ?? rawModifiedAt,
    name,
  ];
  // Missing facts are dropped, so no double spaces are left. A link of which the server tells just
  // the name and target "/srv" becomes "l www -> /srv".
  return `${facts.filter(Boolean).join(' ')}${link ? ` -> ${link}` : ''}`;
}

const mkdir: Call = async (context, ref, args) => {
  const path = writablePath(args.path);
  return context.executionRouter.mkdir(context, ref(), 'file.write', path);
};

/** Nobody needs to be asked about a folder that is there already. */
async function requireNew(context: AgentToolContext, args: Args): Promise<undefined> {
  // A look that fails counts as a free path, which is what lets a new folder through; other
  // troubles are left for the call to report. A bad path is still refused here, because
  // writablePath throws before there is a promise whose error could be caught.
  const taken = await lookAtFile(context, writablePath(args.path)).catch(() => undefined);
  if (taken) throw new Refusal(say('AGENT_PATH_TAKEN'));
}

/**
 * Both the look and the call read their arguments here, so what is shown and what is done rest on
 * the same checks.
 */
function readRename(args: Args) {
  const oldPath = writablePath(args.oldPath, 'oldPath');
  const newPath = writablePath(args.newPath, 'newPath');
  if (oldPath === newPath) throw new Refusal(say('AGENT_SAME_PATHS'));
  return { oldPath, newPath, overwrite: validateOverwrite(args.overwrite) };
}

/**
 * There are two ways to the move. With findings from an earlier look, everything is looked at
 * again and must be as it was shown. Without them nobody has been told of a home or of harm, so
 * the call makes these checks itself and refuses.
 */
const rename: Call = async (context, ref, args) => {
  const { oldPath, newPath, overwrite } = readRename(args);
  const target = ref();
  const found = findingsOf(args);
  if (found) {
    const { state, replaced } = await lookAtRename(context, args);
    // The two comparisons name different paths in their errors: the first is for the entry that is
    // moved, the second for whatever stands at the new path.
    if (state !== found.state) throw changedSince(oldPath);
    if (replaced !== found.replaced) throw changedSince(newPath);
    await assertAsShown(found, onServers(context));
  } else {
    // Homes are looked for on hosts only; an FTP target skips this step.
    if (target.kind === 'terminal') await requireNoHome(context, oldPath);
    const text = await readNewSettings(context, oldPath, newPath);
    await holdBackHarm(context, { path: newPath, text, from: oldPath });
  }
  return withWayBack(
    await context.executionRouter.rename(context, target, 'file.rename', oldPath, newPath, overwrite),
  );
};

/**
 * The text of a file that its new name turns into settings. Under the old name nobody looked at what it would
 * set.
 */
async function readNewSettings(
  context: AgentToolContext,
  oldPath: string,
  newPath: string,
): Promise<string | undefined> {
  // A read is needed only if all three hold: nobody is asked, the old name was not that of
  // settings, and the new one may be. In the other cases undefined is returned without a request.
  if (!context.isUnasked || mayBeSettings(oldPath) || !mayBeSettings(newPath)) return undefined;
  const ref = parseFileRef(context.targetRef, 'targetRef');
  // A folder, or a file that isn't text, sets nothing.
  const moved = await readResource(context, ref, oldPath).catch(() => undefined);
  return moved?.content;
}

/**
 * Adds the files that were changed while nobody was asked: under its new name such a file may be run, or read
 * by everybody.
 */
async function lookAtMoved(context: AgentLookContext, args: Args): Promise<AgentFindings> {
  const found = await lookAtRename(context, args);
  const { oldPath, newPath } = readRename(args);
  const text = await readNewSettings(context, oldPath, newPath);
  const harm = await findHarm(context, { path: newPath, text, from: oldPath });
  // Where two of these results share a key, the later one wins, so the order of the spreads
  // matters.
  return { ...found, ...harm, ...(await findUnaskedChanges(context.unaskedChanges, '', onServers(context))) };
}

/**
 * Gives the state of the moved entry together with what is known of the new path. The call runs
 * this again and compares `state` and `replaced` with the earlier values, so both must come from
 * this function.
 */
async function lookAtRename(context: AgentToolContext, args: Args): Promise<AgentFindings> {
  const { oldPath, newPath, overwrite } = readRename(args);
  const moved = await lookAtFile(context, oldPath);
  return { ...moved, ...(await lookAtReplaced(context, newPath, overwrite)) };
}

/**
 * Shared by the host and the FTP tool. `as const` keeps the literal types that FileTool asks for,
 * but it also makes `required` read-only, which is why each tool spreads it into a new array.
 */
const RENAMING = {
  properties: { oldPath: PATH, newPath: PATH, overwrite: OVERWRITE },
  required: ['oldPath', 'newPath'],
  paths: { oldPath: 'move', newPath: 'replace' },
  risk: 'write',
  capability: 'file.rename',
  look: lookAtMoved,
  call: rename,
} as const;
const READING = { risk: 'read', parallelSafe: true } as const;
const ONE_PATH = { properties: { path: PATH }, required: ['path'] };

export const fileListTool = hostTool({
  name: 'file_list',
  paths: { path: 'look' },
  description: '列出 Linux 主机上一个目录的内容，最多 500 项',
  properties: { path: { ...PATH, description: '目标资源内的原生绝对路径' } },
  required: ['path'],
  version: '1.1.0',
  ...READING,
  capability: 'file.list',
  call: list,
});

export const fileMkdirTool = hostTool({
  name: 'file_mkdir',
  paths: { path: 'folder' },
  description: '在 Linux 主机上创建目录，缺少的上级目录一并创建',
  ...ONE_PATH,
  risk: 'write',
  capability: 'file.write',
  look: requireNew,
  call: mkdir,
});

export const fileRenameTool = hostTool({
  name: 'file_rename',
  description: '在 Terminal 目标上通过 SFTP 重命名或移动文件或目录（包括其中的内容）',
  ...RENAMING,
  required: [...RENAMING.required],
  async look(context, args) {
    const { oldPath, newPath } = readRename(args);
    // This constant hides the function of the same name above. The home is added to the findings
    // only if there is one, and the call without findings refuses it through requireNoHome.
    const homeOf = await findHomes(context, oldPath);
    // A missing target folder is found here: the server's own complaint would name the file that is moved.
    await lookAtFile(context, posix.dirname(newPath));
    return { ...(await lookAtMoved(context, args)), ...(homeOf && { homeOf }) };
  },
});

export const fileChmodTool = hostTool({
  name: 'file_chmod',
  paths: { path: 'entry' },
  description: '在 Terminal 目标上通过 SFTP 设置不含特殊位的八进制权限',
  properties: { path: PATH, mode: { type: 'string', pattern: '^[0-7]{3,4}$' } },
  required: ['path', 'mode'],
  risk: 'write',
  capability: 'file.chmod',
  async look(context, args) {
    const path = writablePath(args.path);
    const { mode } = validatePosixMode(args.mode);
    // The result isn't used. The look is made because it throws if the path can't be looked at, so
    // nobody is asked about a mode for a missing file.
    await lookAtFile(context, path);
    // Changing the mode of a link acts on what the link leads to, so the home is searched for
    // behind links too.
    const homeOf = await findHomes(context, path, { followsLinks: true });
    // A home is worth telling only if the mode would keep people out of it. Otherwise the findings
    // are empty.
    return homeOf && keepsPeopleOut(mode) ? { homeOf } : {};
  },
  async call(context, ref, args) {
    const path = writablePath(args.path);
    const { mode } = validatePosixMode(args.mode);
    // With findings, the home has already been part of the look. Without them this is the place
    // where such a mode is refused, before the request is sent.
    if (!findingsOf(args) && keepsPeopleOut(mode)) await requireNoHome(context, path);
    return context.executionRouter.chmod(context, ref(), 'file.chmod', path, mode);
  },
});

export const ftpContextTool = ftpTool({
  name: 'ftp_get_context',
  paths: {},
  description: '获取 FTP 目标的非敏感连接信息和登录后所在的目录',
  properties: {},
  timeoutMs: 20_000,
  ...READING,
  capability: 'resource.context',
  call: (context, ref) => context.executionRouter.context(context, ref(), 'resource.context'),
});

/**
 * `path` isn't required here, unlike in file_list, so the list may start from the folder after the
 * login.
 */
export const ftpListTool = ftpTool({
  name: 'ftp_list',
  paths: { path: 'look' },
  description: '列出 FTP 目录内容，最多 500 项；省略 path 时列出登录后所在的目录',
  properties: { path: PATH },
  ...READING,
  capability: 'file.list',
  call: list,
});

export const ftpStatTool = ftpTool({
  name: 'ftp_stat',
  paths: { path: 'look' },
  description: '获取 FTP 文件或目录元数据',
  ...ONE_PATH,
  ...READING,
  capability: 'file.stat',
  async call(context, ref, args) {
    const path = validateResourcePath(args.path);
    // The path comes first, so a field of that name in the server's answer would replace it.
    return { path, ...(await context.executionRouter.stat(context, ref(), 'file.stat', path)) };
  },
});

export const ftpMkdirTool = ftpTool({
  name: 'ftp_mkdir',
  paths: { path: 'folder' },
  description: '创建 FTP 目录及缺失的父目录',
  ...ONE_PATH,
  risk: 'write',
  capability: 'file.write',
  look: requireNew,
  call: mkdir,
});

/**
 * Has no look of its own: lookAtMoved comes with RENAMING and does without the search for homes
 * that the host tool adds.
 */
export const ftpRenameTool = ftpTool({
  name: 'ftp_rename',
  description: '重命名或移动 FTP 文件/目录',
  ...RENAMING,
  required: [...RENAMING.required],
});

export const ftpDeleteTool = ftpTool({
  name: 'ftp_delete',
  paths: { path: 'entry' },
  description: '删除 FTP 文件或空目录，不执行递归删除',
  ...ONE_PATH,
  risk: 'destructive',
  approvalScopes: ['once'],
  capability: 'file.delete',
  async look(context, args) {
    const path = writablePath(args.path);
    const found = await lookAtFile(context, path);
    const isFolder = found.state.startsWith('directory');
    // A look gets no `ref` function, so it asks for the target itself. A single entry is enough to
    // know that the folder isn't empty; for anything but a folder no list is requested.
    const [entry] = isFolder
      ? await context.executionRouter.list(context, requireTarget(context), 'file.delete', path)
      : [];
    if (entry) throw new Refusal(say('AGENT_DELETE_NOT_EMPTY'));
    return { ...found };
  },
  async call(context, ref, args) {
    const path = writablePath(args.path);
    const found = findingsOf(args);
    // The entry is looked at again just before it is deleted. If its state differs from the one in
    // the findings, nothing is deleted.
    if (found && (await lookAtFile(context, path)).state !== found.state) throw changedSince(path);
    return withWayBack(await context.executionRouter.delete(context, ref(), 'file.delete', path));
  },
});

/**
 * Refuses the root for tools that change something. Listing and ftp_stat use validateResourcePath
 * directly, since they may well look at "/". The field is named in the error, so that the model
 * knows which of two paths is meant.
 */
export function writablePath(value: unknown, field = 'path'): string {
  const path = validateResourcePath(value, field);
  if (path === '/') throw new Refusal(say('AGENT_NOT_THE_ROOT', { field }));
  return path;
}
