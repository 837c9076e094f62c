/*
 * Turns a request for one of the file tools into a prepared operation, and later carries that
 * operation out. Preparing resolves the path, looks at what is there, refuses the wrong kind,
 * secrets and outdated versions, and lets the tool build its work. The resulting arguments record
 * the path, identities and version that were found. Executing checks folder and node against that
 * state again before the work starts, under a limit that all calls share. Errors while executing
 * become failure results, except an unfinished run, which is thrown on.
 */
import { Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import { hostPlatform, pathsOf } from '../../../../local/host';
import { LocalError } from '../../../../local/local_error';
import { normalizeLocalFilePath } from '../../../../local/path';
import type { AgentToolResult } from '../../../../types/agent_tool_result';
import { LocalAgentContextError } from '../../policy/local_errors';
import { asLocalTarget } from '../../policy/local_target';
import { isOwnByAnotherName } from '../../policy/own_folders';
import { holdsOnlySecrets, isSensitiveNativeFilePath } from '../../policy/sensitive_paths';
import type { LocalNativeCallContext } from '../calls/call_context';
import type { PreparedNativeOperation } from '../calls/prepared_operation';
import { type Fields, invalidInput, readFields } from '../calls/request';
import { fromHome, prepareNativeDirectory } from '../calls/working_folder';
import { UnfinishedNativeRun } from '../commands/native_run';
import { BoundNode, changed } from './bound_node';
import { listTool, readTool, statTool } from './browsing';
import { asContextError, nativeFileErrorCode } from './error_codes';
import { type FileTool, type FileWork, failure } from './file_work';
import { FilePlaces } from './places';
import { fewAtOnce } from './preparation';
import { requireRealPath } from './real_path';
import { BOUND_FIELDS, requirePath } from './requests';
import { rollbackTool } from './rollback';
import { searchTool } from './search';
import { deleteTool } from './trash';
import { createTool, writeTool } from './writing';

/**
 * The keys are the accepted tool names. `satisfies` checks each value but keeps the literal keys,
 * from which the name type is derived.
 */
const TOOLS = {
  native_file_list: listTool,
  native_file_stat: statTool,
  native_file_read: readTool,
  native_file_search: searchTool,
  native_file_create: createTool,
  local_file_write_atomic: writeTool,
  local_file_delete: deleteTool,
  local_file_rollback: rollbackTool,
} satisfies Record<string, FileTool>;

export type NativeFileToolName = keyof typeof TOOLS;
export const NATIVE_FILE_TOOL_NAMES = Object.keys(TOOLS) as NativeFileToolName[];

/**
 * One instance for the whole module, since the limit and the set of files being changed only work
 * if calls share them.
 */
const executions = new FilePlaces(4);

/** Preparing a call changes nothing, so it can be repeated or abandoned. */
export const prepareNativeFileOperation = fewAtOnce(async (context, toolName, request, { store }) => {
  // An inherited name such as `toString` would pass an `in` test, so only own keys count.
  if (!Object.hasOwn(TOOLS, toolName)) throw invalidInput();
  const tool: FileTool = TOOLS[toolName];
  const given = readFields(request, [...BOUND_FIELDS, ...tool.fields]);
  const { cwd, cwdIdentity, targetRef } = given;
  if (cwd !== undefined && typeof cwd !== 'string') throw invalidInput();
  const target = asLocalTarget(context.snapshot.target);
  // Both sides go through `asLocalTarget` first, because comparing them as JSON text also compares
  // the order of their keys.
  if (targetRef !== undefined && JSON.stringify(asLocalTarget(targetRef)) !== JSON.stringify(target))
    throw invalidInput();
  const directory = await prepareNativeDirectory(context, { cwd, cwdIdentity });
  // A tool with `findPath` may supply the path itself; `given.path` counts only when it yields
  // none.
  const path = resolvePath(tool.findPath?.({ context, store }, given) ?? given.path, directory.cwd);
  // A path that was resolved before can have no link, unless somebody has changed it since.
  if (!tool.findPath && given.pathVersion === undefined)
    await requireRealPath(path, tool !== deleteTool, context.signal).catch((error) => {
      // The name of a link can tell of secrets where that of its file doesn't.
      const isSecret = !tool.takesSensitive && isSensitiveNativeFilePath(path, process.platform);
      throw isSecret ? new LocalAgentContextError('LOCAL_AGENT_SECRET_FILE') : error;
    });
  const node = await BoundNode.look(path, context.signal);
  requireKind(node, tool.takes);
  const isSecret =
    !tool.takesSensitive &&
    (node.info?.isDirectory() ? holdsOnlySecrets(path) : isSensitiveNativeFilePath(path, process.platform));
  // A name with nothing behind it yet is judged as a file, so a new file can't take a secret's
  // name either. The second test holds even for tools that take sensitive files.
  if (isSecret || isOwnByAnotherName(path)) throw new LocalAgentContextError('LOCAL_AGENT_SECRET_FILE');
  requireBound(node, given);
  if (given.backupVersion !== undefined && tool !== rollbackTool) throw changed();
  const work = await tool.prepare({ context, node, store }, given);

  const reach = async (signal: AbortSignal) => {
    await directory.reach(signal);
    await node.reach(signal);
    await work.other?.reach(signal);
  };
  // Errors about the folder pass as they are, while those about the node or the work's other file
  // become one `changed()` error.
  const assertCurrent = () => {
    directory.assertCurrent();
    try {
      node.assertCurrent();
      work.other?.assertCurrent();
    } catch {
      throw changed();
    }
  };
  // A later request that repeats these arguments is held to the same parent and version by
  // `requireBound`. `work.arguments` is spread last, so it wins over a field of the same name.
  const operation: PreparedNativeOperation = {
    arguments: {
      ...{ targetRef: target, cwd: directory.cwd, cwdIdentity: directory.cwdIdentity },
      ...{ path, parentIdentity: node.parentIdentity, pathVersion: node.version },
      ...work.arguments,
    },
    reach: (signal) => reach(signal).catch(rethrow),
    assertCurrent() {
      try {
        assertCurrent();
      } catch (error) {
        rethrow(error);
      }
    },
    ...(work.changesProgram && { changesProgram: true }),
    ...(work.look && { look: showTexts(path, work.look) }),
    execute: (signal) => execute(context, operation, { tool, node, work }, signal),
  };
  // Looking and `tool.prepare` take time, so a change made meanwhile is caught here, before the
  // operation is handed out.
  await operation.reach(context.signal);
  operation.assertCurrent();
  return operation;
});

async function execute(
  context: LocalNativeCallContext,
  operation: PreparedNativeOperation,
  { tool, node, work }: { tool: FileTool; node: BoundNode; work: FileWork },
  signal: AbortSignal,
): Promise<AgentToolResult> {
  const assertAllowed = () => {
    context.assertCurrent();
    if (signal.aborted) throw new LocalAgentContextError('LOCAL_AGENT_CANCELLED');
  };
  // Permission is asked for on both sides of the wait, as it can be withdrawn or the call
  // cancelled during `reach`. `assertCurrent` comes last and is synchronous, so no other code of
  // this process runs between the two final tests.
  const check = async () => {
    assertAllowed();
    await operation.reach(signal);
    assertAllowed();
    operation.assertCurrent();
  };
  try {
    assertAllowed();
    // A replayed answer needs permission but not an unchanged file, so it comes before `check`.
    const told = work.replay?.(operation.arguments);
    if (told) return told;
    await check();
    const run = () => work.run({ signal, arguments: operation.arguments, check });
    // Only changes pass a key: two reads of one file may overlap, but a second change to it is
    // refused. Nothing queues, so with four calls running a fifth fails at once.
    return await executions.work(signal, run, tool.isChange ? node.changeKey : undefined);
  } catch (error) {
    // It carries `gone`, the promise for the end of its processes, which a plain result would
    // lose.
    if (error instanceof UnfinishedNativeRun) throw error;
    const code = nativeFileErrorCode(error);
    // After an abort the status is `cancelled` whatever was thrown, while the code still tells the
    // error itself.
    return failure(signal.aborted ? 'cancelled' : 'failed', code, { path: node.path, code });
  }
}

const showTexts =
  (path: string, look: NonNullable<FileWork['look']>): PreparedNativeOperation['look'] =>
  async (signal) => ({ files: [{ path, ...(await look(signal).catch(rethrow)) }] });

function rethrow(error: unknown): never {
  throw asContextError(error);
}

/** Paths written for Windows. */
const POSIX_REFUSED = /\\|^[a-z]:/i;
/** Paths that depend on the current drive, or on the current folder of a drive. */
const WINDOWS_REFUSED = /^[a-z]:(?![\\/])|^[\\/](?![\\/])/i;

/** The folder that the call begins in is no fence: a path may lead out of it. */
function resolvePath(value: unknown, cwd: string): string {
  // On Windows `C:notes` and `\notes` are refused, but `C:\notes` and `\\server\share` pass.
  // Elsewhere `a\b` and `C:/x` are refused.
  const refused = hostPlatform() === 'windows' ? WINDOWS_REFUSED : POSIX_REFUSED;
  const path = fromHome(requirePath(value, refused));
  // With the folder `/a/b`, `../c` becomes `/a/c`, while an absolute `/d` ignores the folder.
  return normalizeLocalFilePath(pathsOf(hostPlatform()).resolve(cwd, path), process.platform);
}

function requireKind({ info }: BoundNode, takes: FileTool['takes']): void {
  if (takes === 'nothing yet') {
    if (info) throw new LocalError('LOCAL_FILE_EXISTS');
    return;
  }
  if (!info) throw new LocalError('LOCAL_FILE_NOT_FOUND');
  // Sockets, devices and the like end here, so below this line whatever isn't a file is a folder.
  if (!info.isDirectory() && !info.isFile()) throw new LocalError('LOCAL_FILE_UNSUPPORTED');
  if (takes === 'folder' && info.isFile()) throw new Refusal(say('AGENT_IS_A_FILE'));
  if (takes === 'file' && info.isDirectory()) throw new Refusal(say('IS_A_FOLDER'));
}

function requireBound(node: BoundNode, given: Fields): void {
  // A missing field defaults to the node's own value and so matches: a first request without
  // versions passes, one with an old version doesn't.
  const { parentIdentity = node.parentIdentity, pathVersion = node.version } = given;
  if (parentIdentity !== node.parentIdentity || pathVersion !== node.version) throw changed();
}
