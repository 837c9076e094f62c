import { readlink } from 'node:fs/promises';
import { posix } from 'node:path';
import { systemPath, textOfPath } from '../../../common/byte_names';
import { eachAtOnce } from '../../../common/each_at_once';
import { ORDINARY_RIGHTS, OWNER_FILLS_FOLDER } from '../../../common/file_rights';
import { TransferError } from '../../../common/transfer_error';
import type { OpenServer } from '../../server/open_server';
import { isRefused, type RemoteFiles } from '../../server/remote_files';
import type { RemoteStats } from '../../server/remote_stats';
import { type Content, putFile, sendNew } from '../../sftp/put_file';
import { besidePath, replaceName } from '../../sftp/take_place';
import { withCopyBeside } from '../../storage/files_beside';
import type { RequireUnchanged } from '../../storage/watch_source';
import { FILES_AT_ONCE, ofKind, REQUESTS_AT_ONCE, type TreeNode } from './tree_nodes';

export interface TreeTarget {
  files: RemoteFiles;
  server: OpenServer;
  /** The path of the folder itself. */
  path: string;
  /** The folder exists, and the person has agreed to merge into it. */
  overwrite: boolean;
  /** Fails when `old`, which is in the node's place, isn't what the person has agreed to replace. */
  requireAgreed(node: TreeNode, old: RemoteStats): Promise<void>;
  /** Opens a file of this machine for `put`, which looks at it once more when all of it has been sent. */
  withContent(node: TreeNode, put: PutContent): Promise<unknown>;
  /** Leaves the node out, and goes on, where something goes wrong with that node alone. */
  unlessLeftOut(node: TreeNode, work: () => Promise<unknown>): Promise<void>;
}

type PutContent = (content: Content, requireUnchanged: RequireUnchanged) => Promise<unknown>;

/**
 * Gives a folder that has arrived its name. Fails when somebody has made a folder of that name since: nothing
 * is mixed into that one.
 */
export async function giveName(files: RemoteFiles, arrived: string, target: string): Promise<void> {
  try {
    await files.rename(arrived, target);
  } catch (error) {
    if (!isRefused(error) || !(await files.findItself(target))) throw error;
    throw new TransferError('SFTP_TRANSFER_TARGET_CHANGED');
  }
}

/** Makes a folder on a server, step by step. */
export class SentTree {
  /**
   * Folders that get their rights in the end: the rights would keep their owner from filling them, or they
   * were left half done.
   */
  private readonly closed: TreeNode[] = [];

  constructor(private readonly target: TreeTarget) {}

  /** Makes the folders level by level. Those in `left` exist from an earlier attempt. */
  async makeFolders(nodes: TreeNode[], left: ReadonlySet<string>): Promise<void> {
    const { files, overwrite } = this.target;
    const levels: TreeNode[][] = [];
    for (const node of ofKind(nodes, 'directory')) {
      const level = node.inTree === '' ? 0 : node.inTree.split('/').length;
      levels[level] ??= [];
      levels[level].push(node);
    }
    const make = async (node: TreeNode) => {
      const rights = node.mode & ORDINARY_RIGHTS;
      const isLeft = left.has(node.inTree);
      const present = overwrite && !isLeft ? await files.findItself(this.pathOf(node)) : null;
      if (present && !present.isDirectory()) throw new TransferError('SFTP_TRANSFER_TYPE_MISMATCH');
      if (present) return;
      if (!isLeft) await files.makeDirectory(this.pathOf(node), rights | OWNER_FILLS_FOLDER);
      if (isLeft || (rights & OWNER_FILLS_FOLDER) !== OWNER_FILLS_FOLDER) this.closed.push(node);
    };
    for (const level of levels) await eachAtOnce(level, REQUESTS_AT_ONCE, make);
  }

  sendFiles(nodes: TreeNode[]): Promise<void> {
    return eachAtOnce(nodes, FILES_AT_ONCE, (node) =>
      this.target.unlessLeftOut(node, () => this.sendFile(node)),
    );
  }

  /** Makes the links. Call this after all files were sent, so that nothing is written through a link. */
  async makeLinks(nodes: TreeNode[]): Promise<void> {
    const { files, overwrite, unlessLeftOut } = this.target;
    const make = async (node: TreeNode) => {
      const text = textOfPath(await readlink(systemPath(node.path), 'buffer'));
      const makeLink = (path: string) => files.makeLink(text, path);
      if (overwrite && (await this.findOld(node))) await this.replace(node, makeLink);
      else await makeLink(this.pathOf(node));
    };
    await eachAtOnce(nodes, REQUESTS_AT_ONCE, (node) => unlessLeftOut(node, () => make(node)));
  }

  /**
   * Makes folders read-only that are so at the source. Call this after all have their names, since such a
   * folder doesn't move. Folders that were `standing` keep their rights.
   */
  async closeFolders(root = this.target.path, standing?: ReadonlyMap<string, boolean>): Promise<void> {
    const deepestFirst = this.closed.toSorted((a, b) => b.inTree.length - a.inTree.length);
    for (const { inTree, mode } of deepestFirst)
      if (!standing?.has(inTree))
        await this.target.files.setRights(posix.join(root, inTree), mode & ORDINARY_RIGHTS);
  }

  pathOf({ inTree }: TreeNode): string {
    return posix.join(this.target.path, inTree);
  }

  private async sendFile(node: TreeNode): Promise<void> {
    const { files, server, path: root, overwrite, withContent } = this.target;
    const target = this.pathOf(node);
    const rights = node.mode & ORDINARY_RIGHTS;
    await withContent(node, async (content, requireUnchanged) => {
      const send = async (path: string, done = 0) => {
        await sendNew(files, path, content, done > 0 ? undefined : rights, done);
        await requireUnchanged(path);
      };
      if (content.part) {
        return content.part.hold(besidePath(posix.dirname(root)), async (path, done) => {
          await send(path, done);
          await files.rename(path, target);
        });
      }
      if (!overwrite) return this.sendOrRemove(target, content, send);
      if ((await this.findOld(node))?.isSymbolicLink()) return this.replace(node, send);
      return putFile(files, server, target, content, { overwrite, rights, beforeChange: requireUnchanged });
    });
  }

  /** Gives what is in a node's place, once it is sure that the person has agreed to replace it. */
  private async findOld(node: TreeNode): Promise<RemoteStats | null> {
    const old = await this.target.files.findItself(this.pathOf(node));
    if (old) await this.target.requireAgreed(node, old);
    return old;
  }

  /**
   * Sends a file, and removes it if only a part has arrived. A file that couldn't even be made belongs to
   * somebody else: to some servers two names are one.
   */
  private async sendOrRemove(path: string, content: Content, send: (path: string) => Promise<void>) {
    let isThere = false;
    const { send: write } = content;
    content.send = (...request) => {
      isThere = true;
      return write(...request);
    };
    try {
      await send(path);
    } catch (error) {
      if (isThere) await this.target.files.removeIfThere(path).catch(() => {});
      throw error;
    }
  }

  /**
   * Replaces a link by a file, or something by a link. The old one keeps its name until the new one is whole.
   */
  private async replace(node: TreeNode, make: (path: string) => Promise<unknown>): Promise<void> {
    const { files, server } = this.target;
    const path = this.pathOf(node);
    const beside = besidePath(posix.dirname(path));
    const remove = () => files.removeIfThere(beside);
    await withCopyBeside(server.place, beside, remove, async () => {
      await make(beside);
      if (!(await replaceName(files, server, beside, path)))
        throw new TransferError('SFTP_TRANSFER_PERMISSION');
    });
  }
}
