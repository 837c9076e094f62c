import { sha256 } from '../../../../common/digest';
import { MAX_CHANGED_BYTES } from '../../../../local/changed_file_limit';
import { LocalError } from '../../../../local/local_error';
import type {
  LocalSearchDirectoryAccess,
  LocalSearchFileHandle,
  LocalSearchNodeInfo,
} from '../../../../types/local_pinned_directory';
import type { LocalPlatform } from '../../../../types/local_profile';
import { withLocalSearchDirectory } from '../../../local_file/pinned_directory';
import { LocalAgentContextError } from '../../policy/local_errors';
import { isSensitiveNativeFilePath } from '../../policy/sensitive_paths';
import { decodeWhole } from '../../resources/file_text';
import type { ReadText } from '../../tools/local_execution';
import { BoundNode, changed, isLonger, isSameState, type NodeState } from './bound_node';

const PIECE_BYTES = 64 * 1024;

export interface WholeFile {
  bytes: Buffer;
  sha256: string;
}

export async function readWhole(node: BoundNode, signal: AbortSignal): Promise<WholeFile> {
  const size = Number(node.present.size);
  if (size > MAX_CHANGED_BYTES) throw new LocalError('LOCAL_TEXT_TOO_LARGE');
  const bytes = await readPart(node, { offset: 0, length: size }, signal);
  return { bytes, sha256: sha256(bytes) };
}

interface FilePart {
  offset: number;
  length: number;
  /** Whether the file may become longer meanwhile, as a log does all the time. */
  mayGrow?: boolean;
}

export async function readPart(node: BoundNode, part: FilePart, signal: AbortSignal): Promise<Buffer> {
  if (isSensitiveNativeFilePath(node.path, process.platform))
    throw new LocalAgentContextError('LOCAL_AGENT_SECRET_FILE');
  const { parentPath, parent, name, present } = node;
  const platform = process.platform as LocalPlatform;
  return withLocalSearchDirectory(platform, parentPath, parent, parentPath, signal, async (folder) => {
    const bytes = await readUnchanged(folder, name, present, part);
    await node.reach(signal);
    node.assertCurrent();
    return bytes;
  });
}

/**
 * Reads exactly the file that was looked at: it is held open while it is read, and compared once more at the
 * end.
 */
export async function readUnchanged(
  folder: LocalSearchDirectoryAccess,
  name: string,
  seen: NodeState,
  { offset, length, mayGrow }: FilePart,
): Promise<Buffer> {
  const requireSame = async (info: Promise<LocalSearchNodeInfo>) => {
    const now = await info;
    if (!isSameState(now, seen) && !(mayGrow && isLonger(now, seen))) throw changed();
  };
  await requireSame(folder.lstat(name));
  const bytes = await readOpen(folder, name, async (file) => {
    await requireSame(file.stat());
    const content = await readBytes(file, offset, length);
    await requireSame(file.stat());
    return content;
  });
  await requireSame(folder.lstat(name));
  return bytes;
}

async function readOpen<T>(
  folder: LocalSearchDirectoryAccess,
  name: string,
  read: (file: LocalSearchFileHandle) => Promise<T>,
): Promise<T> {
  const file = await folder.open(name);
  try {
    return await read(file);
  } finally {
    await file.close();
  }
}

/** Fails when the file has fewer bytes. */
async function readBytes(file: LocalSearchFileHandle, offset: number, length: number): Promise<Buffer> {
  const bytes = Buffer.alloc(length);
  for (let done = 0; done < length; ) {
    const piece = Math.min(PIECE_BYTES, length - done);
    const { bytesRead } = await file.read(bytes, done, piece, offset + done);
    if (bytesRead === 0) throw changed();
    done += bytesRead;
  }
  return bytes;
}

/**
 * Reads a file that the card of a command shows, because the agent has changed it without asking. Undefined
 * when the file is gone, can't be read, isn't text or is too long.
 */
export async function readTextToShow(path: string, signal: AbortSignal): Promise<ReadText | undefined> {
  try {
    const { bytes, sha256 } = await readWhole(await BoundNode.look(path, signal), signal);
    const read = await decodeWhole(bytes);
    return read && { content: read.text, sha256 };
  } catch (error) {
    if (signal.aborted) throw error;
    return undefined;
  }
}

/** The texts of these files, without those that aren't text. */
export async function textsOf<Side extends string>(
  files: Record<Side, WholeFile>,
): Promise<{ [side in Side]?: string }> {
  const texts: { [side in Side]?: string } = {};
  for (const [side, { bytes }] of Object.entries<WholeFile>(files)) {
    const read = await decodeWhole(bytes);
    if (read) texts[side as Side] = read.text;
  }
  return texts;
}
