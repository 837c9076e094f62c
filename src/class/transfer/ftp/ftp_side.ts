/*
 * Tells a transfer what stands on an FTP server: single paths, whole trees and pieces of files.
 * Each request goes through ask, which takes a turn on the session's reading line within a step of
 * the base class. Looking up a path means finding its name in its parent's list, so calls that
 * overlap share that list.
 */
import { posix } from 'node:path';
import type { FileInfo } from 'basic-ftp';
import { TransferError } from '../../../common/transfer_error';
import { childPath, type FtpCommands } from '../../ftp/commands';
import { listedAs, timeOf, timesIn } from '../../ftp/listing';
import { MINUTE_MS, zoneOf } from '../../ftp/server_zone';
import type { FtpSession } from '../../ftp/sessions';
import type { ReadPiece } from '../../storage/watch_source';
import type { AssertCurrent } from '../execution';
import { type Look, type Node, type NodeInTree, type RemoteSide, Side } from '../side';

/**
 * The lists of folders that are on their way, by session. Many files of one folder are looked at together,
 * and share its list.
 */
const listings = new WeakMap<FtpSession, Map<string, Promise<FileInfo[]>>>();

export class FtpSide extends Side implements RemoteSide {
  readonly platform = 'linux';
  readonly temporaryFolder = '/tmp';

  constructor(
    private readonly session: FtpSession,
    assertCurrent: AssertCurrent,
  ) {
    super(assertCurrent);
  }

  realPath(path: string): Promise<string> {
    return this.ask(async (commands) => (await commands.realDirectory(path)) ?? path);
  }

  async readLink(path: string): Promise<string> {
    return (await this.listed(path))?.link ?? '';
  }

  /**
   * Reads only the beginning and the end of a file: FTP gives a file from a position to its end. For a piece
   * in the middle this gives nothing.
   */
  piecesOf(path: string): ReadPiece {
    // The catch covers the read alone, which then gives an empty buffer; a failure to get the turn
    // still reaches the caller.
    return (position, length) =>
      this.ask((commands) => commands.read(path, length, '', position).catch(() => Buffer.alloc(0)));
  }

  async walk(root: string, see: (node: NodeInTree) => Promise<boolean>, above = ''): Promise<void> {
    const entries = await this.list(root);
    const toldTime = await this.ask((commands) => timesIn(commands, root, entries, 0));
    for (const entry of entries) {
      const path = childPath(root, entry.name);
      const inTree = posix.join(above, entry.name);
      const isLink = entry.isSymbolicLink;
      // A time that isn't finite becomes null in the metadata, while changed stays Infinity if
      // told is, as taking off the zone doesn't alter it.
      const told = toldTime(entry);
      const metadata = { mode: 0, size: entry.size, modified: Number.isFinite(told) ? told : null };
      const changed = this.inUtc(told);
      const kind = entry.isDirectory ? 'directory' : entry.isFile ? 'file' : 'other';
      // A folder is entered only if see agrees. For a folder a holding b, inTree is first "a",
      // then "a/b".
      if ((await see({ inTree, path, kind, isLink, metadata, changed })) && entry.isDirectory) {
        await this.walk(path, see, inTree);
      }
    }
  }

  protected async look(path: string, how: Look): Promise<Node> {
    // The root has no parent to list it, and a list would describe a link itself, not what it
    // leads to. In both cases found stays undefined and the server is asked directly.
    const found = path === '/' || how === 'through links' ? undefined : await this.listed(path);
    if (found?.isDirectory || (!found && (await this.ask((commands) => commands.isDirectory(path))))) {
      const metadata = { mode: 0, size: null, modified: null };
      return { kind: 'directory', metadata, changed: 0, identity: [], isLink: false };
    }
    return this.ask(async (commands) => {
      // A list may leave out hidden files, so a name that isn't in it counts as missing only once
      // exists denies it too.
      if (!found && !(await commands.exists(path))) throw new TransferError('SFTP_TRANSFER_PATH_MISSING');
      const isLink = found?.isSymbolicLink ?? false;
      const size = isLink ? 0 : await commands.size(path);
      // Without a usable time modified is null, and changed below becomes Infinity.
      const modified = timeOf((await commands.modifiedAt(path)) ?? '') || null;
      const metadata = { mode: 0, size, modified };
      const changed = this.inUtc(modified ?? Number.POSITIVE_INFINITY);
      const kind = isLink || found?.isFile !== false ? 'file' : 'other';
      return { kind, metadata, changed, identity: [], isLink, listed: found && listedAs(found) };
    });
  }

  /** The metadata keep the time as it was told: a file is the same one when the server's zone is found out. */
  private inUtc(told: number): number {
    // With a zone of 120, told minus 120 minutes is the time in UTC.
    return told - zoneOf(this.session.place) * MINUTE_MS;
  }

  private async listed(path: string): Promise<FileInfo | undefined> {
    return (await this.list(posix.dirname(path))).find(({ name }) => name === posix.basename(path));
  }

  private list(folder: string): Promise<FileInfo[]> {
    const running = listings.get(this.session) ?? new Map<string, Promise<FileInfo[]>>();
    listings.set(this.session, running);
    // The entry goes once the list has come or failed, so a later call asks the server anew. Until
    // then all callers wait for the same promise and share its failure.
    const listing =
      running.get(folder) ??
      this.ask((commands) => commands.list(folder)).finally(() => running.delete(folder));
    running.set(folder, listing);
    return listing;
  }

  private ask<T>(work: (commands: FtpCommands) => Promise<T>): Promise<T> {
    return this.step(() => this.session.forReading.inTurn(work));
  }
}
