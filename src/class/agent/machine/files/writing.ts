/*
 * Creates files and replaces their text, by whole content or by a patch. Preparing settles the
 * arguments and refuses early what can't work; running reads the old file anew and passes old and
 * new bytes to `change`. That function wraps the installation in a recorded change, so that
 * `replay` can later answer for the same approved arguments. `requireExpected` and
 * `readChangeable` hold the conditions under which an existing file may be touched, and deletion
 * uses them too.
 */
import { sha256 } from '../../../../common/digest';
import { isWriteProtected } from '../../../../common/file_rights';
import { LocalError } from '../../../../local/local_error';
import type { AgentToolResult } from '../../../../types/agent_tool_result';
import type { LocalErrorCode } from '../../../../types/local_error_code';
import { type DecodedText, encodeText, MissingCharacter } from '../../../storage/encoded_text';
import { decodeWhole, tellingWords } from '../../resources/file_text';
import { type BoundNode, changed } from './bound_node';
import type { ChangeFacts } from './change_facts';
import type { FileCall, FileTool, RunningCall } from './file_work';
import { carryOut } from './installation';
import { patchWhole } from './patching';
import { readWhole, type WholeFile } from './reading';
import { recordChange, replayChange } from './recorded_change';
import { createRequest, writeRequest } from './requests';

/** Error codes of a replacement that left the file as it was. */
const UNCHANGED: readonly LocalErrorCode[] = [
  'LOCAL_FILE_CHANGED',
  'LOCAL_FILE_EXISTS',
  'LOCAL_FILE_READ_ONLY',
  'LOCAL_FILE_PERMISSION_DENIED',
  'LOCAL_FILE_NO_SPACE',
  'LOCAL_REQUEST_CONFLICT',
];

const changingCall = ({ context, store, node }: FileCall) => ({ context, store, path: node.path });

export const createTool: FileTool = {
  ...createRequest,
  takes: 'nothing yet',
  async prepare(call, given) {
    const asked = createRequest.read(given);
    // There is no file yet whose rights could be asked, so those of the folder decide.
    if (isWriteProtected(call.node.parent)) throw new LocalError('LOCAL_FILE_PERMISSION_DENIED');
    const content = Buffer.from(asked.content ?? '');
    return {
      arguments: asked,
      replay: (approved) => replayChange(changingCall(call), approved),
      run: (running) => change(call, running, { operation: 'create', content, old: null }),
    };
  },
};

export const writeTool: FileTool = {
  ...writeRequest,
  takes: 'file',
  async prepare(call, given) {
    const isPatch = given.operations !== undefined;
    // A patch is worked out into the full new text here. From then on the call holds `content` and
    // no operations, so what gets approved is the resulting text, and preparing it again takes the
    // other branch.
    const whole = isPatch
      ? await patchWhole((await readWhole(call.node, call.context.signal)).bytes, given)
      : given;
    const { content, ...asked } = writeRequest.read(whole);
    const expected = requireExpected(call.node, asked);
    // Used three times, for preparing, for looking and for running. Each use reads the file from
    // the disk and compares its digest again, so none of them relies on bytes read earlier.
    const readOld = (signal: AbortSignal) => readExpected(call, expected.expectedSha256, content, signal);
    // Encoding the text now tells the model which characters the file's encoding lacks.
    const old = await readOld(call.context.signal);
    // The encoded bytes are dropped, as `run` encodes again. Here `MissingCharacter` is thrown on
    // unchanged, whereas `encode` below turns it into a plain error code.
    await encodeText(content, old.encoding);
    return {
      arguments: { content, ...expected },
      changesProgram: old.text.startsWith('#!'),
      replay: (approved) => replayChange(changingCall(call), approved),
      async look(signal) {
        return { before: (await readOld(signal)).text };
      },
      async run(running) {
        // This fresh reading also supplies the encoding to write in and the old bytes that
        // `change` records.
        const old = await readOld(running.signal);
        return change(call, running, { operation: 'write', content: await encode(content, old), old });
      },
    };
  },
};

/** Without `expectedVersion`, the call means whichever file has the expected content now. */
export function requireExpected(
  node: BoundNode,
  { expectedVersion = node.version, expectedSha256 }: { expectedVersion?: string; expectedSha256: string },
) {
  // Without a given version the default is the node's own, so this comparison holds and the digest
  // alone decides. The version is returned filled in, which ties the approved call to the file as
  // it is now.
  if (expectedVersion !== node.version) throw changed();
  return { expectedVersion, expectedSha256 };
}

async function readExpected({ node }: FileCall, digest: string, content: string, signal: AbortSignal) {
  const file = await readChangeable(node, digest, signal);
  // The new text is handed over as a hint for decoding the old bytes.
  const read = await decodeWhole(file.bytes, tellingWords(content));
  if (!read) throw new LocalError('LOCAL_TEXT_ENCODING_UNSUPPORTED');
  return { ...file, ...read };
}

/** Refuses characters that the file's encoding lacks. */
const encode = (content: string, { encoding }: DecodedText): Promise<Buffer> =>
  encodeText(content, encoding).catch((error) => {
    throw error instanceof MissingCharacter ? new LocalError('LOCAL_TEXT_CHARACTER_MISSING') : error;
  });

/** Refuses a file that can't be replaced without a loss. */
export async function readChangeable(
  node: BoundNode,
  digest: string,
  signal: AbortSignal,
): Promise<WholeFile> {
  const file = await readWhole(node, signal);
  // With a second hard link, another name leads to the same file, and a new file put under this
  // path would part the two. The count is a bigint, hence `1n`.
  if (node.present.nlink !== 1n) throw new LocalError('LOCAL_FILE_UNSUPPORTED');
  // Compared over the raw bytes, before any decoding, so a change of the encoding alone is noticed
  // as well.
  if (file.sha256 !== digest) throw changed();
  if (isWriteProtected(node.present)) throw new LocalError('LOCAL_FILE_READ_ONLY');
  return file;
}

interface NewContent {
  operation: ChangeFacts['operation'];
  content: Buffer;
  old: WholeFile | null;
}

function change(
  call: FileCall,
  running: RunningCall,
  { operation, content, old }: NewContent,
): Promise<AgentToolResult> {
  const { node } = call;
  const oldDigest = old?.sha256 ?? '';
  const kept = { old: old?.bytes ?? null, oldDigest };
  // The new digest is that of the encoded bytes. For a file that isn't in UTF-8 it can differ from
  // the digest of the same text as a string.
  const change = { operation, approved: running.arguments, ...kept, newDigest: sha256(content) };
  // The installation is passed as a function, so nothing is written until `recordChange` calls it.
  return recordChange(changingCall(call), change, () =>
    carryOut({ node, oldDigest, content, backup: null }, UNCHANGED, running),
  );
}
