/*
 * Turns a file tool call for a WSL distribution into a prepared operation that can be shown,
 * approved and carried out later. Preparation settles the arguments, the folder and the absolute
 * path, has a FileWorker look at the file, and writes what was found into the arguments, so that
 * execution is bound to that version of the file. A new write first reads the old file, for its
 * encoding and as the base for patching. Execution waits in a FilePlaces shared by the module and
 * repeats the checks before the tool's own function runs.
 */
import { posix } from 'node:path';
import { isSha256 } from '../../../../../common/digest';
import { MAX_CHANGED_BYTES } from '../../../../../local/changed_file_limit';
import { isPlainRecord } from '../../../../../rules/records';
import type { AgentToolResult } from '../../../../../types/agent_tool_result';
import { LocalAgentContextError, localAgentContextErrorCode } from '../../../policy/local_errors';
import { holdsOnlySecrets, isSensitiveFilePath } from '../../../policy/sensitive_paths';
import { decodeWhole, tellingWords } from '../../../resources/file_text';
import { requireOwnTarget } from '../../calls/call_checks';
import type { LocalNativeCallContext, WslCallTarget } from '../../calls/call_context';
import type { PreparedNativeOperation } from '../../calls/prepared_operation';
import { type Fields, invalidInput, readFields } from '../../calls/request';
import { UnfinishedNativeRun } from '../../commands/native_run';
import { failure } from '../../files/file_work';
import type { NativeFileToolName } from '../../files/operation';
import { patchWhole } from '../../files/patching';
import { FilePlaces } from '../../files/places';
import { fewAtOnce } from '../../files/preparation';
import {
  BOUND_FIELDS,
  createRequest,
  deleteRequest,
  listRequest,
  readRequest,
  requirePath,
  rollbackRequest,
  searchRequest,
  statRequest,
  writeRequest,
} from '../../files/requests';
import { findWslDirectory, prepareWslDirectory } from '../directory';
import type { GuestFileCall } from './call';
import { change, requireRestorable, rollBack, trash } from './changing';
import { type FileOperation, FileWorker, failureStatusOf, malformed } from './file_worker';
import { look, readPage, search } from './looking';

interface GuestFileTool {
  operation: FileOperation;
  request: {
    fields: readonly string[];
    isChange?: boolean;
    takesSensitive?: boolean;
    /**
     * What this gives back is spread into the approved arguments, and its keys steer the
     * preparation: changeId leads to a recorded change, expectedSha256 adds an expectedVersion.
     */
    read(given: Fields): object;
  };
  run(call: GuestFileCall, signal: AbortSignal): Promise<AgentToolResult>;
}

const show: GuestFileTool['run'] = async (call, signal) => ({ ok: true, data: await look(call, signal) });

/**
 * The worker and change() use different words for the same tool: local_file_write_atomic is
 * 'write_atomic' for the worker and 'write' for change(). The Record type makes a tool without an
 * entry a type error.
 */
const TOOLS: Record<NativeFileToolName, GuestFileTool> = {
  native_file_list: { operation: 'list', request: listRequest, run: show },
  native_file_stat: { operation: 'stat', request: statRequest, run: show },
  native_file_read: { operation: 'read', request: readRequest, run: readPage },
  native_file_search: { operation: 'search', request: searchRequest, run: search },
  native_file_create: {
    operation: 'create',
    request: createRequest,
    run: (call, signal) => change(call, signal, 'create'),
  },
  local_file_write_atomic: {
    operation: 'write_atomic',
    request: writeRequest,
    run: (call, signal) => change(call, signal, 'write'),
  },
  local_file_delete: { operation: 'delete', request: deleteRequest, run: trash },
  local_file_rollback: { operation: 'rollback', request: rollbackRequest, run: rollBack },
};

/** Operations that give a file another text. */
const REPLACING: readonly FileOperation[] = ['write_atomic', 'rollback'];

/** Paths written for Windows, and paths that some systems take for another machine's. */
const REFUSED = /\\|^[a-z]:|^\/\//i;

const executions = new FilePlaces(4);

/**
 * Prepares a call for a file in the call's distribution. This changes nothing, so it can be repeated or
 * abandoned.
 */
export const prepareWslFileOperation = fewAtOnce(async (context, toolName, request, { store }) => {
  context.assertCurrent();
  const wsl = requireDistribution(context);
  // An own key is required, because a name such as toString would otherwise be found on the
  // prototype.
  if (!Object.hasOwn(TOOLS, toolName)) throw invalidInput();
  const tool = TOOLS[toolName];
  // Prepared arguments carry the pathVersion found then, so preparing them again skips the extra
  // read. Anything but a plain record goes to readCall as it is.
  const isNewWrite =
    toolName === 'local_file_write_atomic' && isPlainRecord(request) && request.pathVersion === undefined;
  const whole = isNewWrite ? await withOldText(context, wsl, request) : request;
  const { asked, restorable, relativePath, folder, known } = readCall({ context, store }, tool, whole);
  const { cwd, cwdIdentity, ...directory } = await prepareWslDirectory(context, folder);
  const path = await resolveInGuest(context, cwd, relativePath);
  // The path is judged once it is absolute, so that a name given relative to the folder or to ~ is
  // seen in full. A search gets a test of its own, since its path is a starting place and not one
  // file.
  const isClosed = tool.operation === 'search' ? holdsOnlySecrets : isSensitiveFilePath;
  if (!tool.request.takesSensitive && isClosed(path))
    throw new LocalAgentContextError('LOCAL_AGENT_SECRET_FILE');

  const assertCurrent = (signal: AbortSignal) => {
    directory.assertCurrent();
    if (signal.aborted) throw new LocalAgentContextError('LOCAL_AGENT_CANCELLED');
  };
  const worker = new FileWorker(context, wsl, tool.operation, assertCurrent);
  const bound = { targetRef: { ...context.snapshot.target }, cwd, cwdIdentity, path, ...asked };
  const givesOld = tool.operation === 'write_atomic';
  // known brings the versions of an earlier preparation to the worker. restorable.request goes
  // along too but stays out of the approved arguments, which is why look() below has to add it
  // again.
  const found = await worker.inspect(
    { ...bound, ...known, ...restorable?.request, givesOld },
    context.signal,
  );
  assertCurrent(context.signal);
  const node = readNode(found, path);
  // Four base64 characters hold three bytes, enough for the two of '#!' without decoding the whole
  // text: 'IyEv' gives '#!/'. An answer without oldBase64 gives no bytes and so counts as no
  // script.
  const beginning = Buffer.from(String(found.oldBase64 ?? '').slice(0, 4), 'base64');
  const isScript = beginning.toString().startsWith('#!');
  // A digest alone would also fit another file with the same text, so a tool that names one is
  // bound to the version just found as well.
  const expected = 'expectedSha256' in asked ? { expectedVersion: node.pathVersion } : {};
  const approved = { ...bound, ...expected, ...node };
  const call = { context, store, worker, path, version: node.pathVersion, approved, restorable };
  return {
    arguments: approved,
    assertCurrent: () => assertCurrent(context.signal),
    ...(isScript && { changesProgram: true }),
    // There is nothing to do here: each look at the file checks the distribution and the folder anew.
    reach: async () => undefined,
    ...(REPLACING.includes(tool.operation) && {
      async look(signal) {
        const shown = { ...approved, ...restorable?.request, showsTexts: true };
        const { before, after } = await worker.inspect(shown, signal);
        // A side that is no string is left out altogether: { before: 'a', after: null } becomes {
        // before: 'a' }.
        const texts = Object.entries({ before, after }).filter(([, text]) => typeof text === 'string');
        return { files: [{ path, ...Object.fromEntries(texts) }] };
      },
    }),
    execute: executeOnce(call, tool, assertCurrent),
  };
});

/** Only the distribution knows where its home folder is. */
async function resolveInGuest(context: LocalNativeCallContext, cwd: string, path: string): Promise<string> {
  // Matches '~' and '~/notes' but not '~notes', which stays an ordinary name: in /work it becomes
  // /work/~notes.
  if (!/^~(?=$|\/)/.test(path)) return posix.resolve(cwd, path);
  const home = await findWslDirectory({ ...context, wsl: requireDistribution(context) }, { path: null });
  // join and not resolve, since '~/a' leaves '/a', which resolve would take as absolute and so
  // lose the home folder. A lone '~' gives the home folder itself.
  return posix.join(home.cwd, path.slice(1));
}

/**
 * Adds to a new write what it needs from the old file: its encoding and, when only a few places change, its
 * text. A call that was prepared before has both already.
 */
async function withOldText(
  context: LocalNativeCallContext,
  wsl: WslCallTarget,
  request: Fields,
): Promise<Fields> {
  // Invalid arguments are refused before anything runs in the distribution.
  if (request.operations === undefined) writeRequest.read(request);
  const { cwd: asked, cwdIdentity: known } = request;
  if (asked !== undefined && typeof asked !== 'string') throw invalidInput();
  const { assertCurrent, ...folder } = await prepareWslDirectory(context, { cwd: asked, cwdIdentity: known });
  const { cwd, cwdIdentity } = folder;
  const path = await resolveInGuest(context, cwd, requirePath(request.path, REFUSED));
  const reader = new FileWorker(context, wsl, 'read', assertCurrent);
  const page = { path, cwd, cwdIdentity, offset: 0, limit: MAX_CHANGED_BYTES };
  const { bytesBase64, sizeBytes } = await reader.look(page, context.signal);
  const bytes = Buffer.from(String(bytesBase64), 'base64');
  // Fewer bytes than the file's size mean that it did not fit in the page. Going on would patch a
  // cut text or judge the encoding by it.
  if (bytes.length !== sizeBytes) throw new LocalAgentContextError('LOCAL_AGENT_LIMIT_EXCEEDED');
  const whole = request.operations === undefined ? request : await patchWhole(bytes, request);
  const old = await decodeWhole(bytes, tellingWords(String(whole.content)));
  // An old file decoded as big5 gives the request encoding 'big5'. Where decodeWhole gives nothing
  // or UTF-8, no encoding is added.
  return old && old.encoding !== 'utf-8' ? { ...whole, encoding: old.encoding } : whole;
}

/** Reads the arguments and refuses what can be refused before anything runs in the distribution. */
function readCall(
  { context, store }: Pick<GuestFileCall, 'context' | 'store'>,
  { request: { fields, read } }: GuestFileTool,
  request: unknown,
) {
  const given = readFields(request, [...BOUND_FIELDS, ...fields]);
  const { targetRef, cwd, cwdIdentity, path, pathVersion, parentIdentity, backupVersion } = given;
  requireOwnTarget(targetRef, context.snapshot);
  if (cwd !== undefined && typeof cwd !== 'string') throw invalidInput();
  const asked = read(given);
  const restorable = 'changeId' in asked ? requireRestorable({ store, context }, asked.changeId) : undefined;
  // A change can only be taken back at its own path, and from the copy that was made with it.
  const isOtherPath = restorable && path !== undefined && path !== restorable.row.path;
  // Without a recorded change the right side is undefined, so a backupVersion sent with another
  // tool is a conflict.
  const isOtherBackup = backupVersion !== undefined && backupVersion !== restorable?.backupVersion;
  if (isOtherPath || isOtherBackup) throw new LocalAgentContextError('LOCAL_AGENT_FILE_CONFLICT');
  // A first rollback call may leave out path and backupVersion; they are filled in from the
  // record. A repeated call sends them back, and then they have to match.
  return {
    asked: restorable?.backupVersion ? { ...asked, backupVersion: restorable.backupVersion } : asked,
    restorable,
    relativePath: requirePath(restorable ? restorable.row.path : path, REFUSED),
    folder: { cwd, cwdIdentity },
    known: { pathVersion, parentIdentity },
  };
}

function requireDistribution({ snapshot, environment, wsl }: LocalNativeCallContext): WslCallTarget {
  const isWsl = snapshot.environmentKind === 'wsl' && environment.environmentKind === 'wsl';
  const isLinux = snapshot.platform === 'linux' && snapshot.pathStyle === 'posix';
  const names = [snapshot.distribution, environment.distribution];
  // If no distribution were named anywhere, undefined would equal undefined here; the test for wsl
  // below catches that.
  const isSame = names.every((name) => name === wsl?.distribution);
  if (!wsl || !isWsl || !isLinux || environment.hostPlatform !== 'windows' || !isSame)
    throw new LocalAgentContextError('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
  return wsl;
}

/**
 * Checks the worker's answer before it becomes part of the arguments. 'missing' is allowed as a
 * version, but even then the parent folder needs an identity.
 */
function readNode({ path: foundPath, pathVersion, parentIdentity }: Fields, path: string) {
  const isVersion = pathVersion === 'missing' || isSha256(pathVersion);
  if (foundPath !== path || !isVersion || !isSha256(parentIdentity)) throw malformed();
  return { pathVersion, parentIdentity };
}

function executeOnce(
  call: GuestFileCall,
  { request, run }: GuestFileTool,
  assertCurrent: (signal: AbortSignal) => void,
): PreparedNativeOperation['execute'] {
  const { context, path, restorable } = call;
  const changeId = restorable?.row.id;
  const told = { path, ...(changeId && { changeId, fileChangeId: changeId }) };
  // Two changes to the same path of the same target get equal keys, also when they were prepared
  // apart. Reads get no key.
  const changes = request.isChange ? JSON.stringify([context.snapshot.target, path]) : undefined;
  let isUsed = false;
  return async (signal) => {
    if (isUsed) return failure('failed', 'LOCAL_AGENT_REQUEST_CONFLICT', {});
    const work = async () => {
      // Set here and not on entry: a call that fails while it waits for its place has started
      // nothing, so its failure names no file and execute can be called again.
      isUsed = true;
      // The wait may have been long, so the folder and the signal are checked once more.
      assertCurrent(signal);
      return run(call, signal);
    };
    try {
      return await executions.work(signal, work, changes);
    } catch (error) {
      // An unfinished run is not turned into a failure result; the caller of execute gets the
      // error itself.
      if (error instanceof UnfinishedNativeRun) throw error;
      return failure(failureStatusOf(error), localAgentContextErrorCode(error), isUsed ? told : {});
    }
  };
}
