import { join } from 'node:path';
import { isWriteProtected } from '../../../../common/file_rights';
import type { LocalErrorCode } from '../../../../types/local_error_code';
import { LocalFileError } from '../../../local/path';
import { sha256 } from '../../../local_file/digest';
import { LocalAgentContextError } from '../../policy/local_errors';
import { holdsRedactionMark, redactAgentText } from '../../policy/redaction';
import type { AgentFileChangeRow } from '../../records/file_changes';
import type { AgentToolResult } from '../../tools/tool';
import { invalidInput } from '../request';
import { type BoundNode, changed } from './bound_node';
import { type ChangeFacts, changeIdOf, factsOf, intentOf, isDigest, readFacts } from './change_facts';
import { nativeFileErrorCode } from './error_codes';
import { type FileCall, type FileTool, failure, isSaved, type RunningCall } from './file_work';
import { carryOut, versionOfBackup } from './installation';
import { MAX_WHOLE_BYTES, readWhole, textOf, type WholeFile } from './reading';

/** Those with which a replacement ends that has left the file as it was. */
const UNCHANGED: readonly LocalErrorCode[] = [
  'LOCAL_FILE_CHANGED',
  'LOCAL_FILE_EXISTS',
  'LOCAL_FILE_READ_ONLY',
  'LOCAL_FILE_PERMISSION_DENIED',
  'LOCAL_REQUEST_CONFLICT',
];

export const createTool: FileTool = {
  fields: [],
  takes: 'nothing yet',
  isChange: true,
  async prepare(call) {
    if (isWriteProtected(call.node.parent)) throw new LocalFileError('LOCAL_FILE_PERMISSION_DENIED');
    return {
      arguments: {},
      replay: (approved) => replay(call, approved),
      run: (running) => change(call, running, { operation: 'create', content: Buffer.alloc(0), old: null }),
    };
  },
};

export const writeTool: FileTool = {
  fields: ['content', 'expectedSha256', 'expectedVersion'],
  takes: 'file',
  isChange: true,
  async prepare(call, given) {
    const content = requireContent(given.content);
    const expected = requireExpected(call.node, given);
    await readExpected(call, expected.expectedSha256, call.context.signal);
    return {
      arguments: { content, ...expected },
      replay: (approved) => replay(call, approved),
      async run(running) {
        const old = await readExpected(call, expected.expectedSha256, running.signal);
        return change(call, running, { operation: 'write', content: Buffer.from(content), old });
      },
    };
  },
};

function requireContent(content: unknown): string {
  const isText = typeof content === 'string' && content.isWellFormed() && !content.includes('\0');
  if (!isText || Buffer.byteLength(content) > MAX_WHOLE_BYTES) throw invalidInput();
  // What the model saw without its secrets would lose them for good.
  if (redactAgentText(content) !== content || holdsRedactionMark(content)) throw invalidInput();
  return content;
}

/** A call that names the content alone means the file that has it now. */
export function requireExpected(
  node: BoundNode,
  { expectedVersion = node.version, expectedSha256 }: Readonly<Record<string, unknown>>,
) {
  if (!isDigest(expectedVersion) || !isDigest(expectedSha256)) throw invalidInput();
  if (expectedVersion !== node.version) throw changed();
  return { expectedVersion, expectedSha256 };
}

async function readExpected({ node }: FileCall, digest: string, signal: AbortSignal): Promise<WholeFile> {
  const file = await readChangeable(node, digest, signal);
  if (textOf(file.bytes) === undefined) throw new LocalFileError('LOCAL_TEXT_ENCODING_UNSUPPORTED');
  return file;
}

/** Refuses what can't be replaced without a loss. */
export async function readChangeable(
  node: BoundNode,
  digest: string,
  signal: AbortSignal,
): Promise<WholeFile> {
  const file = await readWhole(node, signal);
  if (node.present.nlink !== 1n) throw new LocalFileError('LOCAL_FILE_UNSUPPORTED');
  if (file.sha256 !== digest) throw changed();
  if (isWriteProtected(node.present)) throw new LocalFileError('LOCAL_FILE_READ_ONLY');
  return file;
}

/** A call that was carried out before changes nothing again. */
function replay(
  { context, node, store }: FileCall,
  approved: RunningCall['arguments'],
): AgentToolResult | undefined {
  const changeId = changeIdOf(context);
  const row = store.getNativeChange(changeId, context.snapshot.target);
  if (!row) return undefined;
  if (readFacts(row)?.intent !== intentOf(approved))
    throw new LocalAgentContextError('LOCAL_AGENT_REQUEST_CONFLICT');
  const told = { path: node.path, changeId, fileChangeId: changeId };
  if (row.status === 'applied') return { ok: true, data: { status: 'applied', ...told } };
  return failure('unknown', 'LOCAL_AGENT_RESULT_UNKNOWN', told);
}

interface NewContent {
  operation: ChangeFacts['operation'];
  content: Buffer;
  old: WholeFile | null;
}

/** Written down before it begins. However it ends, the record says it, or that nobody knows. */
async function change(
  { context, node, store }: FileCall,
  running: RunningCall,
  { operation, content, old }: NewContent,
): Promise<AgentToolResult> {
  const id = changeIdOf(context);
  const backup = old && join(node.parentPath, `.kv-agent-${id}.backup`);
  const oldDigest = old?.sha256 ?? '';
  const newDigest = sha256(content);
  const facts = factsOf(context, operation, running.arguments);
  const row = await store.createNative(context, {
    ...{ id, path: node.path, backupPath: backup ?? '', validator: 'none' },
    ...{ expectedSha256: oldDigest, appliedSha256: newDigest, localMetadata: JSON.stringify(facts) },
  });
  const told = { path: node.path, changeId: id, fileChangeId: id };
  const end = await carryOut({ node, oldDigest, content, backup }, UNCHANGED, running);
  const save = (mark: (known: AgentFileChangeRow) => void, known: Partial<ChangeFacts>) =>
    isSaved(() => mark({ ...row, localMetadata: JSON.stringify({ ...facts, ...known }) }));

  if (end.status === 'installed') {
    const { version, backupVersion } = end;
    const known = backupVersion ? { version, backupVersion } : { version };
    if (save((changed) => store.markApplied(changed, oldDigest), known))
      return { ok: true, data: { status: 'applied', ...told, version, sha256: newDigest } };
  }
  const status = end.status === 'failed' ? 'failed' : 'unknown';
  const code = 'error' in end ? nativeFileErrorCode(end.error) : 'LOCAL_AGENT_RESULT_UNKNOWN';
  // It goes with the record, and so has to be known again.
  const backupVersion = status === 'unknown' && backup ? await versionOfBackup(backup) : undefined;
  const known = backupVersion ? { backupVersion } : {};
  if (!save((changed) => store.markWriteOutcome(changed, status, code), known))
    return failure('unknown', 'LOCAL_AGENT_RESULT_UNKNOWN', told);
  return failure(status === 'failed' && running.signal.aborted ? 'cancelled' : status, code, told);
}
