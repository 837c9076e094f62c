/** How a folder of this machine goes to a server, file by file. */
import { basename, posix } from 'node:path';
import { eachAtOnce } from '../../common/each_at_once';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { isTargetChanged } from '../../common/transfer_error';
import type { NewFiles } from '../storage/files_beside';
import { AlikeNames } from './alike_names';
import { TransferProgress } from './data_transfer';
import type { FolderTree } from './folder_tree';
import type { LeftOut } from './left_out';
import { namesIn, timesIn } from './listing';
import { contentOf, reasonHere } from './local_content';
import type { MoveOptions } from './moved_item';
import { limitFolder } from './new_file';
import { isSmall, type ReadFile, readAhead } from './read_ahead';
import type { SentPaths } from './sent_paths';
import type { FtpLine } from './sessions';
import { inMemory, isStored, PartRemains, replaceLink, whileNoted } from './store_file';
import { isNotTaken, requireFolderOf, type Standing, storeLocal } from './store_local';
import { FILES_AT_ONCE } from './transfer_lines';

/** New files are written down so many at a time: one by one it would take a tenth of the time of sending them. */
const NOTED_AT_ONCE = 1000;

interface FolderOptions extends MoveOptions {
  leftOut: LeftOut;
  sentPaths: SentPaths;
  order: {
    /** Of each file, by its path: so many bytes of others go before it. */
    starts: ReadonlyMap<string, number>;
    /** So many have arrived in an earlier attempt. */
    arrivedBefore: number;
  };
}

/** How many bytes go before each file of a folder. */
export function startsOf(
  tree: FolderTree,
  starts = new Map<string, number>(),
  before = 0,
): Map<string, number> {
  let start = before;
  for (const { path, size } of tree.files) {
    starts.set(path, start);
    start += size;
  }
  for (const folder of tree.folders) {
    startsOf(folder, starts, start);
    start += folder.bytes;
  }
  return starts;
}

/** What is in the folder replaces what has its name there; all else stays. */
export async function storeFolder(
  line: FtpLine,
  folder: FolderTree,
  target: string,
  options: FolderOptions,
): Promise<void> {
  options.signal?.throwIfAborted();
  const { path, rights, folders } = folder;
  if (await options.sentPaths.meets(line, target)) return options.leftOut.add('FTP_NAMES_ALIKE', path);
  let isMade = false;
  const make = line.inTurn(async (commands) => {
    isMade ||= await commands.makeDirectory(target, false);
    if (isMade && rights !== undefined) await limitFolder(commands, target, rights);
    return isMade;
  });
  const isNew = await make.catch((error) => requireFolderOf(line, target, error));
  const standing = isNew ? undefined : await namesIn(line, target);
  // What it leads to is no part of the folder that the person has agreed to change.
  const link = folders.find((inner) => standing?.get(basename(inner.path))?.isSymbolicLink);
  if (link) throw new Refusal(say('FTP_PATH_IS_LINK', { path: posix.join(target, basename(link.path)) }));
  await new FolderUpload(line, folder, target, standing, options).run();
}

/** Fills one folder that stands. */
class FolderUpload {
  /** How many bytes have gone, by the names of files. */
  private readonly sent = new Map<string, number>();
  /** Paths under which only a part of a file has arrived, and can't be removed. */
  private readonly remaining = new Set<string>();
  /** Of several failures the one that a person has to know of. */
  private partRemains: PartRemains | undefined;
  private readonly alike = new AlikeNames();
  /** The folder takes no new files. */
  private takesNone = false;

  constructor(
    private readonly line: FtpLine,
    private readonly folder: FolderTree,
    private readonly target: string,
    /** Before this upload. */
    private readonly standing: Standing,
    private readonly options: FolderOptions,
  ) {}

  async run(): Promise<void> {
    const { line, folder, target, standing, options } = this;
    const files = await this.findMissing();
    for (let start = 0; start < files.length; start += NOTED_AT_ONCE) {
      const some = files.slice(start, start + NOTED_AT_ONCE);
      const storeSome = async () => {
        const storeOne = (file: ReadFile) => this.unlessRefused(file.path, this.store(file));
        await eachAtOnce(readAhead(some), FILES_AT_ONCE, storeOne).catch((error) => {
          throw this.partRemains ?? error;
        });
      };
      // Beside files of others only what is surely new may be noted, which its turn tells.
      await (standing
        ? storeSome()
        : whileNoted(line.place, smallFiles(folder.path, target, some), storeSome, this.remaining));
    }
    if (files.length > 0) await this.requireAllStored();
    for (const inner of folder.folders) {
      const into = posix.join(target, basename(inner.path));
      await this.unlessRefused(inner.path, storeFolder(line, inner, into, options));
    }
  }

  /** The files that no earlier attempt has sent. */
  private async findMissing(): Promise<FolderTree['files']> {
    const { line, target, standing, options } = this;
    const { files } = this.folder;
    const { order, attempt, sentPaths, progress } = options;
    if (!standing || order.arrivedBefore === 0) return files;
    const timeOf = await line.inTurn((commands) => timesIn(commands, target, [...standing.values()]));
    const until = attempt.earlier?.until ?? 0;
    return files.filter(({ path, size }) => {
      const found = standing.get(basename(path));
      const hasArrived = this.startOf(path) + size <= order.arrivedBefore && found?.isFile;
      // Somebody may have put another one there since.
      if (!hasArrived || found.size !== size || timeOf(found) > until) return true;
      sentPaths.add(posix.join(target, basename(path)));
      progress?.skip(size);
      return false;
    });
  }

  private startOf(path: string): number {
    return this.options.order.starts.get(path) ?? 0;
  }

  private async store(file: ReadFile): Promise<void> {
    const { attempt, progress = new TransferProgress() } = this.options;
    const own = progress.ofFile();
    const sayArrived = attempt.sending(this.startOf(file.path), file.size, own);
    await this.alike.inTurn(file.path, () => this.storeFile(file, own));
    sayArrived();
  }

  private async storeFile({ path, rights, bytes }: ReadFile, progress: TransferProgress): Promise<void> {
    const { line, standing, options } = this;
    const { leftOut, sentPaths, attempt } = options;
    const name = basename(path);
    const file = posix.join(this.target, name);
    if (await sentPaths.meets(line, file)) return leftOut.add('FTP_NAMES_ALIKE', path);
    const content = bytes ? inMemory(bytes, path, rights) : await contentOf(path).catch(unreadable);
    if (!content) return leftOut.add('LOCAL_FILES_UNREADABLE', path);
    if (this.takesNone && !standing?.has(name)) return leftOut.add('FTP_FILES_NOT_TAKEN', path);
    const how = { ...options, progress, onOpenToOthers: () => leftOut.add('FTP_OPEN_TO_OTHERS', path) };
    if (standing?.get(name)?.isSymbolicLink) {
      await line.inTurn((commands) => replaceLink(commands, file, content, how));
      return;
    }
    const isSmallFile = bytes !== undefined;
    await storeLocal(line, content, file, standing, {
      ...how,
      isComparedLater: isSmallFile,
      isNoted: isSmallFile && !standing,
      keepPart: isSmallFile ? undefined : attempt.keepPart,
    });
    this.sent.set(name, content.size);
  }

  /** A file that the server keeps as it is, or a folder that takes no new ones, holds up nothing else. */
  private async unlessRefused(path: string, storing: Promise<void>): Promise<void> {
    try {
      await storing;
    } catch (error) {
      if (error instanceof PartRemains) {
        this.partRemains ??= error;
        this.remaining.add(error.path);
      }
      if (isTargetChanged(error)) return this.options.leftOut.add('REPLACED_CHANGED', path);
      if (!isNotTaken(error)) throw error;
      this.takesNone ||= !this.standing?.has(basename(path));
      this.options.leftOut.add('FTP_FILES_NOT_TAKEN', path);
    }
  }

  /** One list for all of them: to ask about each would take as long as to send a small one. */
  private async requireAllStored(): Promise<void> {
    const { line, target } = this;
    const stored = await namesIn(line, target);
    for (const [name, bytes] of this.sent) {
      if ((stored.get(name)?.size ?? -1) >= bytes) continue;
      // What no list shows is asked for by its name.
      const path = posix.join(target, name);
      if (await line.inTurn((commands) => isStored(commands, path, bytes))) continue;
      throw new Refusal(say('FTP_PARTLY_WRITTEN', { path }));
    }
  }
}

const smallFiles = (source: string, target: string, files: FolderTree['files']): NewFiles => ({
  ...{ kind: 'new files', path: target, source },
  files: files.filter(isSmall).map(({ path, size }) => ({ name: basename(path), size })),
});

function unreadable(error: unknown): undefined {
  if (!reasonHere(error)) throw error;
}
