import type { Stats } from 'node:fs';
import { lstat, readdir, readlink } from 'node:fs/promises';
import { join, posix } from 'node:path';
import { systemPath, textOfPath } from '../../common/byte_names';
import { eachAtOnce } from '../../common/each_at_once';
import { ORDINARY_RIGHTS } from '../../common/file_rights';
import type { OpenServer } from '../server/open_server';
import { isRefused, type RemoteFiles } from '../server/remote_files';
import { type Content, putFile, sendNew } from '../sftp/put_file';
import { besidePath, replaceName } from '../sftp/take_place';
import { withCopyBeside } from '../storage/files_beside';
import { SftpTransferError, transferErrorCode } from './errors';
import { kindOf } from './node_kind';
import type { TransferErrorCode } from './types';

/** Each waits for several answers, and holds a file open here. */
const FILES_AT_ONCE = 8;
/** What has to be there while a new folder is being filled. */
const OWNER_RIGHTS = 0o700;

export interface LocalNode {
  path: string;
  /** From the top of the tree on, which is the empty text. */
  inTree: string;
  found: Stats;
}

/** A folder comes before what is in it. */
export async function listLocalTree(root: string): Promise<LocalNode[]> {
  const nodes: LocalNode[] = [];
  const visit = async (path: string, inTree: string): Promise<void> => {
    const found = await lstat(systemPath(path));
    nodes.push({ path, inTree, found });
    if (!found.isDirectory()) return;
    for (const name of await readdir(systemPath(path), { encoding: 'buffer' })) {
      const text = textOfPath(name);
      await visit(join(path, text), posix.join(inTree, text));
    }
  };
  await visit(root, '');
  return nodes;
}

export interface TreeTarget {
  files: RemoteFiles;
  server: OpenServer;
  /** Of the folder itself. */
  path: string;
  /** It stands already, and the person has agreed to merge into it. */
  overwrite: boolean;
  /** What an earlier attempt has left whole, from the top of the tree on. */
  left?: ReadonlySet<string>;
  /** Opens a file of this machine for `put`, which looks at it once more when all of it has been sent. */
  withContent(node: LocalNode, put: PutContent): Promise<unknown>;
}

type PutContent = (content: Content, requireUnchanged: () => Promise<void>) => Promise<unknown>;

/** Fails when somebody has made such a folder since: nothing is mixed into that. */
export async function giveName(files: RemoteFiles, arrived: string, target: string): Promise<void> {
  try {
    await files.rename(arrived, target);
  } catch (error) {
    if (!isRefused(error) || !(await files.findItself(target))) throw error;
    throw new SftpTransferError('SFTP_TRANSFER_TARGET_CHANGED');
  }
}

/** Sends a folder file by file. */
export async function sendTree(nodes: LocalNode[], target: TreeTarget): Promise<void> {
  const { files, server, path: root, overwrite, left, withContent } = target;
  const pathOf = ({ inTree }: LocalNode) => posix.join(root, inTree);
  const ofKind = (kind: 'directory' | 'file' | 'other') =>
    nodes.filter(({ found }) => kindOf(found) === kind);

  const failure = (code: TransferErrorCode, { inTree }: LocalNode) =>
    new SftpTransferError(code, {}, posix.join(posix.basename(root), inTree));

  /** Folders that get their rights in the end: their owner may not change them, or they were left half done. */
  const closed: LocalNode[] = [];
  for (const node of ofKind('directory')) {
    const isLeft = left?.has(node.inTree) ?? false;
    const present = overwrite || isLeft ? await files.findItself(pathOf(node)) : null;
    if (isLeft) closed.push(node);
    if (!present) {
      const rights = node.found.mode & ORDINARY_RIGHTS;
      await files.makeDirectory(pathOf(node), rights | OWNER_RIGHTS);
      if ((rights & OWNER_RIGHTS) !== OWNER_RIGHTS) closed.push(node);
    } else if (!present.isDirectory()) throw failure('SFTP_TRANSFER_TYPE_MISMATCH', node);
  }
  const sendFile = (node: LocalNode) =>
    withContent(node, async (content, isUnchanged) => {
      const rights = node.found.mode & ORDINARY_RIGHTS;
      const beforeChange = () =>
        isUnchanged().catch((error) => {
          throw failure(transferErrorCode(error), node);
        });
      const send = async (path: string, done = 0) => {
        await sendNew(files, path, content, done > 0 ? undefined : rights, done);
        await beforeChange();
      };
      if (content.part) {
        return content.part.hold(besidePath(posix.dirname(root)), async (path, done) => {
          await send(path, done);
          await files.rename(path, pathOf(node));
        });
      }
      if (!overwrite) return send(pathOf(node));
      if ((await files.findItself(pathOf(node)))?.isSymbolicLink()) return replace(node, send);
      return putFile(files, server, pathOf(node), content, { overwrite, rights, beforeChange });
    });
  /** What has the name keeps it until the new one is whole. */
  const replace = async (node: LocalNode, make: (path: string) => Promise<unknown>) => {
    const path = pathOf(node);
    const beside = besidePath(posix.dirname(path));
    const remove = () => files.removeIfThere(beside);
    await withCopyBeside(server.place, beside, remove, async () => {
      await make(beside);
      if (!(await replaceName(files, server, beside, path))) throw failure('SFTP_TRANSFER_PERMISSION', node);
    });
  };
  const missing = ofKind('file').filter(({ inTree }) => !left?.has(inTree));
  await eachAtOnce(missing, FILES_AT_ONCE, sendFile);
  // Last, so that nothing is written through one.
  for (const node of ofKind('other')) {
    if (!node.found.isSymbolicLink()) throw failure('SFTP_TRANSFER_ARCHIVE_UNSAFE', node);
    const text = textOfPath(await readlink(systemPath(node.path), 'buffer'));
    const makeLink = (path: string) => files.makeLink(text, path);
    if (overwrite && (await files.findItself(pathOf(node)))) await replace(node, makeLink);
    else await makeLink(pathOf(node));
  }
  for (const node of closed.reverse()) await files.setRights(pathOf(node), node.found.mode & ORDINARY_RIGHTS);
}
