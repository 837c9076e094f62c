import { createHash } from 'node:crypto';
import { posix } from 'node:path';
import { eachAtOnce } from '../../../common/each_at_once';
import { OWNER_FILLS } from '../../../common/file_rights';
import type { TransferErrorCode } from '../../../common/transfer_error';
import { TransferError, transferErrorCode } from '../../../common/transfer_error';
import type { NodeMetadata } from '../../../local/tree_stamp';
import { NO_SILENCE_LIMIT_MS, nativeHelper } from '../../process/native_helper';
import { escapePath } from '../../remote_path';
import { type CommandResult, isNotRun, runCommand } from '../../server/command';
import type { ServerClient } from '../../server/connection';
import type { RemoteFiles } from '../../server/remote_files';
import type { OpenLocalFile } from '../../server/thread/thread_client';
import type { SftpSession } from '../../sftp/session';
import { IN_TASK } from '../../storage/files_beside';
import { KeptPart } from '../../storage/kept_part';
import { endsAlike, type ReadPiece } from '../../storage/watch_source';
import type { TransferOrder } from '../execution';
import { isOfOneFile } from '../left_out';
import { RunningTransfer } from '../running_transfer';
import { filesInTime, inTime } from './bounded_wait';
import { bandwidthOf } from './shared_bandwidth';
import { compareTrees, folderOf, type isSameFile, type TreeNode } from './tree_nodes';

/**
 * In bytes. Files from this size on go on after a cut. A smaller one is sent anew faster than its part could
 * be compared.
 */
const GOES_ON_FROM = 4 * 1024 * 1024;

const CUT_OFF: readonly unknown[] = [
  'SFTP_TRANSFER_TIMEOUT',
  'SFTP_TRANSFER_DISCONNECTED',
  'SFTP_TRANSFER_UNKNOWN',
] satisfies TransferErrorCode[];

/** So many bytes are read with one request, since servers give no more of a file. */
export const PIECE_BYTES = 32 * 1024;
const READ_AT_ONCE = 32;
export const REMOVED_AT_ONCE = 8;

/** An archive's name begins with this, after the beginning that all names of temporary files share. */
export const ARCHIVE = 'archive-';
/** So many archives are in work together: one is packed while the one before moves. */
export const PACKED_AT_ONCE = 2;

/** How the archives of a folder's small files are moved. */
export interface PackageWay {
  /** The folder in which the archives are unpacked. All folders below it exist. */
  arrived: string;
  part: KeptPart;
  /** Called before each archive is sent. */
  begin(): void;
}

/** The side on which a transfer puts what it moves. */
export interface Arrival {
  /** The machine, see `class/place`. */
  place: string;
  find(path: string): Promise<unknown>;
  /** Removes a file, or a folder with all that is in it. */
  remove(path: string): Promise<unknown>;
  /** Removes a temporary file or folder, also where the folder that it is in has another name by now. */
  removeBeside(path: string): Promise<unknown>;
  piecesOf(path: string): ReadPiece;
  /** A folder and all that it holds, the folder itself first. */
  nodesIn(folder: string): Promise<TreeNode[]>;
}

/** How the bytes of one file count. */
export interface MovedFile {
  part?: KeptPart | undefined;
  /** The file is all that the transfer moves. */
  isAll?: boolean;
  onArrived?: (bytes: number) => void;
  /** For an archive: how many bytes of progress its content counts for. */
  worth?: number;
}

export type MovePiece = (offset: number, length: number) => Promise<void>;

/** What uploads and downloads over SSH share: the server's files and commands, and how bytes move. */
export abstract class SftpTransfer extends RunningTransfer {
  protected files: RemoteFiles;
  protected client: ServerClient;
  private line: AbortSignal | undefined;
  /** Files that an earlier attempt had already put into the target folder when its line was lost. */
  protected placed: ReadonlySet<string> = new Set();
  protected abstract readonly to: Arrival;

  constructor(
    order: TransferOrder,
    protected readonly session: SftpSession,
  ) {
    super(order);
    const { files, client } = session;
    if (!files || !client) throw new TransferError('SFTP_TRANSFER_DISCONNECTED');
    // The transfer keeps both: a session that closes hands them out no more, and yet waits until the transfer
    // has ended.
    this.files = filesInTime(client, { canceled: this.signal });
    this.client = client;
  }

  protected override hasOnlyLostLine(code: TransferErrorCode): boolean {
    const { session, client } = this;
    const isLost = client.isLost || session.client !== client;
    if (!CUT_OFF.includes(code) || !isLost || !session.files) return false;
    return !client.hasEnded || this.isWorthAnother;
  }

  /** A transfer stays on the line on which it begins, since a file that is open on one line is unknown to the next. */
  protected override holdLine(): () => void {
    if (!this.session.files) return super.holdLine();
    const { client, ended, letGo } = this.session.holdLine();
    this.files = filesInTime(client, { canceled: this.signal });
    this.client = client;
    this.line = ended;
    return letGo;
  }

  protected override get isSilent(): boolean {
    return this.client.isLost;
  }

  protected override get isLineOver(): boolean {
    return super.isLineOver || this.client.hasEnded || (this.line?.aborted ?? false);
  }

  /** Reads a file on the side that the transfer takes from. */
  protected abstract piecesFrom(path: string): ReadPiece;

  /** Runs a command on the server to its end, however long that takes. */
  protected async runThere(command: string, input?: string): Promise<CommandResult> {
    this.checkCanceled();
    const limits = { signal: this.signal, maxOutputChars: 64 * 1024 };
    return runCommand(this.client, command, input === undefined ? limits : { ...limits, input });
  }

  /** Tells whether the first `bytes` of a file on this machine and of one on the server are the same. */
  protected async isSameStart(here: string, there: string, bytes: number): Promise<boolean> {
    const call = { signal: this.signal, silenceMs: NO_SILENCE_LIMIT_MS };
    const [ours, theirs] = await Promise.all([
      nativeHelper.read('digestOfStart', { path: here, bytes }, call),
      this.digestThere(there, bytes),
    ]);
    return ours === theirs;
  }

  private async digestThere(path: string, bytes: number): Promise<string> {
    const digest = `head -c ${bytes} ${escapePath(path)} | sha256sum`;
    const { stdout } = await this.runThere(digest).catch((error) => {
      if (isNotRun(error)) return { stdout: '' };
      throw error;
    });
    return /^[\da-f]{64}/.exec(stdout)?.[0] ?? this.digestByReading(path, bytes);
  }

  /** For a login that may run no commands. The bytes come over the line once more. */
  private async digestByReading(path: string, bytes: number): Promise<string> {
    const hash = createHash('sha256');
    await this.files.withFile(path, 'read', async (file) => {
      for (let start = 0; start < bytes; start += READ_AT_ONCE * PIECE_BYTES) {
        await this.checkpoint();
        const asked = Array.from({ length: READ_AT_ONCE }, (_, at) => start + at * PIECE_BYTES)
          .filter((position) => position < bytes)
          .map((position) => readWhole(this.files, file, position, Math.min(PIECE_BYTES, bytes - position)));
        for (const piece of await Promise.all(asked)) hash.update(piece);
      }
    });
    return hash.digest('hex');
  }

  /** Begins to count with the first file of a folder that moves, whichever of several at once that is. */
  protected beginFolder(totalBytes: number, completedBytes: number): void {
    if (this.task.phase !== 'transferring') this.startMoving(totalBytes, completedBytes);
  }

  /**
   * Moves one file or link in a folder. If something goes wrong with it alone, it is left out. A file that
   * has gone meanwhile isn't missed, but a folder that has gone may only have another name by now.
   */
  protected async unlessLeftOut(
    inTree: string,
    move: () => Promise<unknown>,
    findSource: (inTree: string) => Promise<unknown>,
  ): Promise<void> {
    try {
      await move();
    } catch (error) {
      this.checkCanceled();
      const code = transferErrorCode(error);
      if (code === 'SFTP_TRANSFER_PATH_MISSING' && (await findSource(inTree)) === null) {
        let gone = inTree;
        while (gone !== '' && (await findSource(folderOf(gone))) === null) gone = folderOf(gone);
        if (gone === '') throw error;
        if (gone !== inTree) this.leftOut.add(gone, code);
        return;
      }
      if (!isOfOneFile(code)) throw error;
      this.leftOut.add(inTree, code);
    }
  }

  /** Opens a file of this machine in the thread where the server's bytes arrive. */
  protected async withLocalFile<T>(
    path: string,
    flags: string,
    use: (file: OpenLocalFile) => Promise<T>,
    /** The rights of a file that is made here, within what this machine allows. */
    rights = OWNER_FILLS,
  ): Promise<T> {
    const file = await this.client.call('openLocalFile', [path, flags, rights]);
    try {
      return await use(file);
    } finally {
      await this.client.call('closeLocalFile', [file.id]);
    }
  }

  /**
   * Tells whether the server can pack and unpack folders, which is much faster than moving each file for
   * itself.
   */
  protected async mayRunTar(onlyIf = 'true'): Promise<boolean> {
    try {
      return (await this.runThere(`command -v tar && command -v gzip && ${onlyIf}`)).exitCode === 0;
    } catch (error) {
      if (isNotRun(error)) return false;
      throw error;
    }
  }

  /**
   * Keeps what a cut leaves of a large file for the next attempt; undefined for a small file, which is sent
   * anew.
   */
  protected partFrom(path: string, source: NodeMetadata, inTree?: string): KeptPart | undefined {
    if ((source.size ?? 0) < GOES_ON_FROM) return undefined;
    const { place, removeBeside: remove, piecesOf } = this.to;
    const { taskId } = this.task;
    return new KeptPart({
      ...{ place, remove, source: JSON.stringify(source) },
      task: inTree === undefined ? taskId : `${taskId}${IN_TASK}${inTree}`,
      holds: (arrived, bytes) => endsAlike(this.piecesFrom(path), piecesOf(arrived), bytes),
      maySurvive: (error) => this.maySurvive(error),
    });
  }

  /**
   * Keeps what a cut leaves of a folder that is being filled beside its target. The next attempt moves only
   * the files that are missing there.
   */
  protected folderPart(): KeptPart {
    const { place, removeBeside: remove, find } = this.to;
    return new KeptPart({
      ...{ place, remove, task: this.task.taskId, source: 'folder' },
      holds: async (path) => Boolean(await find(path)),
      maySurvive: (error) => this.maySurvive(error),
    });
  }

  /**
   * Finds the files that an earlier attempt or an archive has brought whole, and removes all others from the
   * folder that has `arrived`.
   */
  protected async findWhole(
    nodes: TreeNode[],
    arrived: string,
    isSame?: typeof isSameFile,
  ): Promise<Set<string>> {
    if (!(await this.to.find(arrived))) return new Set();
    const { whole, useless } = compareTrees(nodes, await this.to.nodesIn(arrived), isSame);
    await eachAtOnce(useless, REMOVED_AT_ONCE, ({ path }) => this.to.remove(path));
    return whole;
  }

  /**
   * Files at the target that somebody has changed since the person was asked stay there. The new ones that
   * were to replace them are removed.
   */
  protected async leaveChanged(arrived: string): Promise<void> {
    const isTheirs = (inTree: string) => !this.leftOut.has(inTree) && !this.placed.has(inTree);
    const changed = (await this.checkTarget()).filter(isTheirs);
    await eachAtOnce(changed, REMOVED_AT_ONCE, async (inTree) => {
      this.leftOut.add(inTree, 'SFTP_TRANSFER_TARGET_CHANGED');
      await this.to.remove(posix.join(arrived, inTree));
    });
  }

  protected async moveFile(
    { size, start, end }: { size: number; start: number; end: number },
    move: MovePiece,
    { part, isAll = true, onArrived = (bytes) => part?.confirm(bytes), worth = size }: MovedFile,
  ): Promise<void> {
    if (isAll && end === size) this.startMoving(size, part?.done);
    else if (part?.done === start) this.countEarlier(start);
    await this.moveBytes(start, end, move, onArrived, worth / size);
  }

  /**
   * Moves bytes in pieces, as many at once as the line carries. The first piece that fails stops the others.
   * `arrived` is called with the number of bytes up to which nothing is missing.
   */
  private async moveBytes(
    start: number,
    end: number,
    move: MovePiece,
    arrived: (bytes: number) => void,
    /** How many bytes of progress each moved byte counts for: more than one in an archive. */
    worth: number,
  ): Promise<void> {
    const bandwidth = bandwidthOf(this.client);
    const moving = new Set<Promise<void>>();
    /** The positions of the pieces that haven't arrived yet, since later ones may overtake them. */
    const missing = new Set<number>();
    const failures: unknown[] = [];
    try {
      for (let offset = start; offset < end && failures.length === 0; ) {
        await this.checkpoint();
        const length = await bandwidth.take(end - offset);
        if (this.isPausing || this.signal.aborted || failures.length > 0) {
          bandwidth.giveBack(length);
          continue;
        }
        const from = offset;
        missing.add(from);
        const carry = () => inTime(move(from, length), this.client, { canceled: this.signal });
        const moved = bandwidth.carry(length, carry);
        const piece = this.count(moved, Math.round(length * worth))
          .then(() => {
            missing.delete(from);
            arrived(Math.min(offset, ...missing));
          })
          .catch((error) => {
            failures.push(error);
            this.openGate();
          })
          .finally(() => moving.delete(piece));
        moving.add(piece);
        offset += length;
      }
    } finally {
      await Promise.all(moving);
    }
    if (failures.length > 0) throw failures[0];
    await this.checkpoint();
  }
}

/** Reads a whole piece: servers may give less than was asked for. */
async function readWhole(files: RemoteFiles, file: Buffer, start: number, length: number): Promise<Buffer> {
  const piece = await files.read(file, start, length);
  if (piece.length === 0 || piece.length === length) return piece;
  return Buffer.concat([piece, await readWhole(files, file, start + piece.length, length - piece.length)]);
}
