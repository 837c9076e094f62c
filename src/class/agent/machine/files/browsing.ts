/*
 * Lists folders, describes a file or folder, and reads pages of files for the agent. Each tool
 * works in two steps: `prepare` returns the arguments in their settled form together with a `run`
 * that does the work later. The node is looked at before `prepare`, and `run` passes it or its
 * recorded state on to the readers and reports its `version` with the data. Listings go through a
 * folder handle bound to that state, and are cut to fit the size of a result.
 */
import { readlink } from 'node:fs/promises';
import { systemPath } from '../../../../common/byte_names';
import { MAX_CHANGED_BYTES } from '../../../../local/changed_file_limit';
import { hostPlatform, pathsOf } from '../../../../local/host';
import { localFileErrorCode } from '../../../../local/path';
import type {
  LocalDirectoryIdentity,
  LocalSearchDirectoryAccess,
  LocalSearchNodeInfo,
} from '../../../../types/local_pinned_directory';
import type { LocalPlatform } from '../../../../types/local_profile';
import { withLocalSearchDirectory } from '../../../local_file/pinned_directory';
import { MAX_RESULT_CHARS } from '../../policy/fitted_json';
import { isSensitiveNativeFilePath } from '../../policy/sensitive_paths';
import { readPageWith } from '../../resources/file_text';
import type { BoundNode } from './bound_node';
import type { FileTool } from './file_work';
import { readPart, readWhole } from './reading';
import { listRequest, readRequest, statRequest } from './requests';
import { showPage } from './shown_text';

/** Characters kept free for the fields of a listing other than its path and entries, which take fewer. */
const BESIDE_ENTRIES = 300;

export const listTool: FileTool = {
  ...listRequest,
  takes: 'folder',
  async prepare({ node }, given) {
    const { offset, limit } = listRequest.read(given);
    return {
      arguments: { offset, limit },
      async run({ signal }) {
        const { path, version } = node;
        // Measured as JSON, where quotes and escapes count too: `C:\a` has 4 characters but takes
        // 7.
        const room = MAX_RESULT_CHARS - BESIDE_ENTRIES - JSON.stringify(path).length;
        const page = await inFolder(path, node.present, signal, (folder) =>
          readEntries(folder, path, offset, limit, room),
        );
        return { ok: true, data: { path, version, ...page } };
      },
    };
  },
};

/** Works in exactly the folder that was looked at, and follows no link on the way there. */
export const inFolder = <T>(
  path: string,
  info: LocalDirectoryIdentity,
  signal: AbortSignal,
  work: (folder: LocalSearchDirectoryAccess) => Promise<T>,
): Promise<T> => withLocalSearchDirectory(process.platform as LocalPlatform, path, info, path, signal, work);

/** `room` is the number of characters that the entries may take as JSON. */
export async function readEntries(
  folder: LocalSearchDirectoryAccess,
  path: string,
  offset: number,
  limit: number,
  room = Infinity,
) {
  // Names come in the order in which the folder yields them; nothing is sorted here.
  const names = await folder.opendir();
  const entries: Awaited<ReturnType<typeof entryOf>>[] = [];
  let left = room;
  try {
    for (let skipped = 0; skipped < offset; skipped++) if (!(await names.read())) break;
    let next = await names.read();
    // The name that ends the loop has been read but not returned, and tells whether more follows.
    // With limit 2 and the names a, b and c, the loop stops holding c, so `truncated` is true and
    // `nextOffset` is 2; without c it holds null.
    for (; next && entries.length < limit; next = await names.read()) {
      const info = await unlessGone(folder.lstat(next.name));
      // A vanished entry doesn't count towards `nextOffset`, since a later listing won't contain
      // it either.
      if (!info) continue;
      const entry = await entryOf(path, next.name, info);
      // The extra character is the comma between entries.
      left -= JSON.stringify(entry).length + 1;
      // The first entry is taken even when it is too long. An empty page would leave `nextOffset`
      // where it was, and a caller paging on would never get past that entry.
      if (left < 0 && entries.length > 0) break;
      entries.push(entry);
    }
    return { entries, offset, nextOffset: offset + entries.length, truncated: next !== null };
  } finally {
    // Closes the folder also when looking at an entry fails.
    await names.close();
  }
}

/** Undefined when the entry was removed after its name was read. */
export async function unlessGone<T>(look: Promise<T>): Promise<T | undefined> {
  try {
    // The `await` is needed here: a promise returned as it is would reject outside this `try`.
    return await look;
  } catch (error) {
    if (localFileErrorCode(error) === 'LOCAL_FILE_NOT_FOUND') return undefined;
    throw error;
  }
}

async function entryOf(folder: string, name: string, info: LocalSearchNodeInfo) {
  const path = pathsOf(hostPlatform()).join(folder, name);
  // A link whose target can't be read is still listed, just without the `link` field.
  const link = info.isSymbolicLink() ? await readlink(systemPath(path)).catch(() => '') : '';
  return { name, path, sizeBytes: Number(info.size), kind: kindOf(info), ...(link && { link }) };
}

/**
 * The info comes from `lstat`, so a link to a folder is a `symlink`, not a `directory`. Sockets
 * and devices are `other`.
 */
function kindOf(info: LocalSearchNodeInfo): 'symlink' | 'directory' | 'file' | 'other' {
  if (info.isSymbolicLink()) return 'symlink';
  if (info.isDirectory()) return 'directory';
  return info.isFile() ? 'file' : 'other';
}

export const statTool: FileTool = {
  ...statRequest,
  takes: 'file or folder',
  async prepare({ node }) {
    return {
      arguments: {},
      async run({ signal }) {
        // `present` throws `LOCAL_FILE_NOT_FOUND` when the node holds nothing, before any reading
        // starts.
        const { path, version, present } = node;
        const isFile = present.isFile();
        const sha256 = isFile ? await digestOf(node, signal) : undefined;
        // Size and time are bigints in the node, which JSON can't hold, so both become numbers.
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

/** Undefined for a long file, for a secret, and for a file that the person may not read. */
async function digestOf(node: BoundNode, signal: AbortSignal): Promise<string | undefined> {
  const isShort = node.present.size <= MAX_CHANGED_BYTES;
  // Decided before the file is opened. Even a digest would tell something about a secret, because
  // a guess at its content could be checked against it.
  if (!isShort || isSensitiveNativeFilePath(node.path, process.platform)) return undefined;
  try {
    return (await readWhole(node, signal)).sha256;
  } catch (error) {
    // The other facts need no right to read the content, so the tool still answers without the
    // digest. Other errors make it fail.
    if (localFileErrorCode(error) === 'LOCAL_FILE_PERMISSION_DENIED') return undefined;
    throw error;
  }
}

export const readTool: FileTool = {
  ...readRequest,
  takes: 'file',
  async prepare({ node }, given) {
    const asked = readRequest.read(given);
    const { offset, limit, encoding: readIn } = asked;
    return {
      arguments: asked,
      async run({ signal }) {
        const { path, version } = node;
        const sizeBytes = Number(node.present.size);
        // `readPageWith` chooses the ranges, and the callback reads each of them through the same
        // node. Both results, `ahead` and the page, are needed by `showPage`.
        const { ahead, page: bytes } = await readPageWith(
          (range) => readPart(node, range, signal),
          asked,
          sizeBytes,
        );
        const data = showPage({ path, version, ahead, bytes, offset, limit, sizeBytes, readIn });
        return { ok: true, data };
      },
    };
  },
};
