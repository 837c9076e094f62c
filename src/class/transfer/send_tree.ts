import type { Stats } from 'node:fs';
import { lstat, readdir, readlink } from 'node:fs/promises';
import { join, posix } from 'node:path';
import { systemPath, textOfPath } from '../../common/byte_names';
import { ORDINARY_RIGHTS } from '../../common/file_rights';
import type { OpenServer } from '../sftp/open_server';
import { type Content, putFile, sendNew } from '../sftp/put_file';
import type { RemoteFiles } from '../sftp/remote_files';
import { besidePath, replaceName } from '../sftp/take_place';
import { removeTree } from '../sftp/trees';
import { withCopyBeside } from '../storage/files_beside';
import { eachAtOnce } from './each_at_once';
import { SftpTransferError } from './errors';
import { kindOf } from './node_kind';

/** Each waits for several answers, and holds a file open here. */
const FILES_AT_ONCE = 8;

interface LocalNode {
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
  path: string;
  /** A folder stands there, and the person has agreed to merge into it. */
  overwrite: boolean;
  /** Opens a file of this machine for `put`. */
  withContent(path: string, put: (content: Content) => Promise<unknown>): Promise<unknown>;
}

/** Sends a folder file by file, for servers that unpack no archive. */
export async function sendTree(nodes: LocalNode[], target: TreeTarget): Promise<void> {
  if (target.overwrite) return sendInto(nodes, target, target.path);
  const { files, server, path } = target;
  const beside = besidePath(posix.dirname(path));
  await withCopyBeside(
    server.place,
    beside,
    () => removeTree(files, server, beside),
    async () => {
      await sendInto(nodes, target, beside);
      await files.rename(beside, path);
    },
  );
}

async function sendInto(nodes: LocalNode[], target: TreeTarget, root: string): Promise<void> {
  const { files, server, overwrite, withContent } = target;
  const pathOf = ({ inTree }: LocalNode) => posix.join(root, inTree);
  const ofKind = (kind: 'directory' | 'file' | 'other') =>
    nodes.filter(({ found }) => kindOf(found) === kind);

  for (const node of ofKind('directory')) {
    const present = overwrite ? await files.findItself(pathOf(node)) : null;
    if (!present) await files.makeDirectory(pathOf(node), node.found.mode & ORDINARY_RIGHTS);
    else if (!present.isDirectory())
      throw new SftpTransferError('SFTP_TRANSFER_TYPE_MISMATCH', {}, node.inTree);
  }
  const sendFile = (node: LocalNode) =>
    withContent(node.path, async (content) => {
      const rights = node.found.mode & ORDINARY_RIGHTS;
      if (!overwrite) return sendNew(files, pathOf(node), content, rights);
      const isLink = (await files.findItself(pathOf(node)))?.isSymbolicLink();
      if (isLink) return replace(node, (path) => sendNew(files, path, content, rights));
      return putFile(files, server, pathOf(node), content, {
        overwrite,
        isExecutable: (rights & 0o100) !== 0,
      });
    });
  /** What has the name keeps it until the new one is whole. */
  const replace = async (node: LocalNode, make: (path: string) => Promise<unknown>) => {
    const path = pathOf(node);
    const beside = besidePath(posix.dirname(path));
    const remove = () => files.removeIfThere(beside);
    await withCopyBeside(server.place, beside, remove, async () => {
      await make(beside);
      if (!(await replaceName(files, server, beside, path)))
        throw new SftpTransferError('SFTP_TRANSFER_PERMISSION', {}, node.inTree);
    });
  };
  await eachAtOnce(ofKind('file'), FILES_AT_ONCE, sendFile);
  // Last, so that nothing is written through one.
  for (const node of ofKind('other')) {
    if (!node.found.isSymbolicLink())
      throw new SftpTransferError('SFTP_TRANSFER_ARCHIVE_UNSAFE', {}, node.inTree);
    const text = textOfPath(await readlink(systemPath(node.path), 'buffer'));
    const makeLink = (path: string) => files.makeLink(text, path);
    if (overwrite && (await files.findItself(pathOf(node)))) await replace(node, makeLink);
    else await makeLink(pathOf(node));
  }
}
