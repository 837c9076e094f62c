import type {
  LocalDirectoryIdentity,
  LocalSearchDirectoryAccess,
  LocalSearchNodeInfo,
} from '../../../../types/local_pinned_directory';
import type { LocalPlatform } from '../../../../types/local_profile';
import { LocalFileError, localFileErrorCode } from '../../../local/path';
import { sha256 } from '../../../local_file/digest';
import { withLocalSearchDirectory } from '../../../local_file/pinned_directory';
import { redactAgentText } from '../../policy/redaction';
import { isSensitiveNativeFilePath } from '../../policy/sensitive_paths';
import { decodeUtf8Page } from '../../tools/utf8_page';
import { hostPlatform, pathsOf } from '../host';
import { requireInteger } from '../request';
import type { BoundNode } from './bound_node';
import type { FileTool } from './file_work';
import { MAX_WHOLE_BYTES, readPart, readWhole } from './reading';

const MAX_LISTING_OFFSET = 10_000;
const MAX_FILE_OFFSET = 2 ** 40;

export const listTool: FileTool = {
  fields: ['offset', 'limit'],
  takes: 'folder',
  takesSensitive: true,
  async prepare({ node }, given) {
    const offset = requireInteger(given.offset ?? 0, 0, MAX_LISTING_OFFSET);
    const limit = requireInteger(given.limit ?? 200, 1, 500);
    return {
      arguments: { offset, limit },
      async run({ signal }) {
        const { path, version } = node;
        const page = await inFolder(path, node.present, signal, (folder) =>
          readEntries(folder, path, offset, limit),
        );
        return { ok: true, data: { path, version, ...page } };
      },
    };
  },
};

/** Through no link, and in the very folder that was looked at. */
export const inFolder = <T>(
  path: string,
  info: LocalDirectoryIdentity,
  signal: AbortSignal,
  work: (folder: LocalSearchDirectoryAccess) => Promise<T>,
): Promise<T> => withLocalSearchDirectory(process.platform as LocalPlatform, path, info, path, signal, work);

async function readEntries(folder: LocalSearchDirectoryAccess, path: string, offset: number, limit: number) {
  const names = await folder.opendir();
  const entries: ReturnType<typeof entryOf>[] = [];
  try {
    for (let skipped = 0; skipped < offset; skipped++) if (!(await names.read())) break;
    let next = await names.read();
    for (; next && entries.length < limit; next = await names.read()) {
      const info = await unlessGone(folder.lstat(next.name));
      if (info) entries.push(entryOf(path, next.name, info));
    }
    return { entries, offset, nextOffset: offset + entries.length, truncated: next !== null };
  } finally {
    await names.close();
  }
}

/** Undefined for what somebody has removed since its name was read. */
export async function unlessGone<T>(look: Promise<T>): Promise<T | undefined> {
  try {
    return await look;
  } catch (error) {
    if (localFileErrorCode(error) === 'LOCAL_FILE_NOT_FOUND') return undefined;
    throw error;
  }
}

const entryOf = (folder: string, name: string, info: LocalSearchNodeInfo) => ({
  name,
  path: pathsOf(hostPlatform()).join(folder, name),
  sizeBytes: Number(info.size),
  kind: kindOf(info),
});

function kindOf(info: LocalSearchNodeInfo): 'symlink' | 'directory' | 'file' | 'other' {
  if (info.isSymbolicLink()) return 'symlink';
  if (info.isDirectory()) return 'directory';
  return info.isFile() ? 'file' : 'other';
}

export const statTool: FileTool = {
  fields: [],
  takes: 'file or folder',
  takesSensitive: true,
  async prepare({ node }) {
    return {
      arguments: {},
      async run({ signal }) {
        const { path, version, present } = node;
        const isFile = present.isFile();
        const sha256 = isFile ? await digestOf(node, signal) : undefined;
        return {
          ok: true,
          data: {
            path,
            version,
            kind: isFile ? 'file' : 'directory',
            sizeBytes: Number(present.size),
            modifiedAt: Number(present.mtimeMs),
            ...(sha256 && { sha256 }),
          },
        };
      },
    };
  },
};

/** Undefined for a long file, a secret, and one that the person may not read either. */
async function digestOf(node: BoundNode, signal: AbortSignal): Promise<string | undefined> {
  const isShort = node.present.size <= MAX_WHOLE_BYTES;
  if (!isShort || isSensitiveNativeFilePath(node.path, process.platform)) return undefined;
  try {
    return (await readWhole(node, signal)).sha256;
  } catch (error) {
    if (localFileErrorCode(error) === 'LOCAL_FILE_PERMISSION_DENIED') return undefined;
    throw error;
  }
}

export const readTool: FileTool = {
  fields: ['offset', 'limit'],
  takes: 'file',
  async prepare({ node }, given) {
    const offset = requireInteger(given.offset ?? 0, 0, MAX_FILE_OFFSET);
    const limit = requireInteger(given.limit ?? 16_000, 1, 65_536);
    return {
      arguments: { offset, limit },
      async run({ signal }) {
        const { path, version } = node;
        const sizeBytes = Number(node.present.size);
        const length = Math.min(limit, Math.max(0, sizeBytes - offset));
        const bytes = await readPart(node, { offset, length }, signal);
        const { content, bytesConsumed: bytesRead } = decode(bytes);
        const nextOffset = offset + bytesRead;
        const data = {
          ...{ path, version, content: redactAgentText(content), encoding: 'utf8' },
          ...{ offset, limit, nextOffset, bytesRead, sizeBytes, eof: nextOffset >= sizeBytes },
        };
        const isWhole = offset === 0 && bytesRead === sizeBytes;
        return { ok: true, data: isWhole ? { ...data, sha256: sha256(bytes) } : data };
      },
    };
  },
};

function decode(bytes: Buffer) {
  if (bytes.includes(0)) throw noText();
  try {
    return decodeUtf8Page(bytes);
  } catch {
    throw noText();
  }
}

const noText = () => new LocalFileError('LOCAL_TEXT_ENCODING_UNSUPPORTED');
