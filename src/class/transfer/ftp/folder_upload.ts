/** Sends a folder of this machine to a server, file by file. */
import { basename, join, posix } from 'node:path';
import type { FileInfo } from 'basic-ftp';
import { eachAtOnce } from '../../../common/each_at_once';
import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { isTargetChanged } from '../../../common/transfer_error';
import { compareArrived } from '../../ftp/compare_arrived';
import { namesIn, timesIn } from '../../ftp/listing';
import { isChangedSince, limitFolder, whatIsMade } from '../../ftp/new_file';
import { MINUTE_MS } from '../../ftp/server_zone';
import type { FtpLine } from '../../ftp/sessions';
import { inMemory, isStored, NameTaken, PartRemains, replaceLink, whileNoted } from '../../ftp/store_file';
import { FILES_AT_ONCE } from '../../ftp/transfer_lines';
import type { NewFiles } from '../../storage/files_beside';
import { AlikeNames } from './alike_names';
import type { FolderTree, FoundFile } from './folder_tree';
import { contentOf, reasonHere } from './local_content';
import type { EarlierAttempts, MoveOptions } from './moved_item';
import { isSmall, type ReadFile, readAhead } from './read_ahead';
import type { SentPaths } from './sent_paths';
import type { SkippedFiles } from './skipped_files';
import { isNotTaken, requireFolderOf, storeLocal, type TakenNames } from './store_local';

/**
 * So many new files are noted at once before they are sent. Noting them one by one would take a tenth of the
 * time of sending them.
 */
const NOTED_AT_ONCE = 1000;
/**
 * After so many refusals, the server takes no new file into a folder that has taken none so far. Fewer may only be about
 * their names, such as `.htaccess` and its like.
 */
const REFUSALS_OF_ALL = 10;

interface FolderOptions extends MoveOptions {
  skipped: SkippedFiles;
  sentPaths: SentPaths;
}

/**
 * Sends a folder into the one of its name on the server. Its files replace those of the same names there; all else
 * stays.
 */
export async function storeFolder(
  line: FtpLine,
  folder: FolderTree,
  target: string,
  options: FolderOptions,
): Promise<void> {
  options.signal?.throwIfAborted();
  const { path, rights, folders } = folder;
  if (await options.sentPaths.meets(line, target)) return options.skipped.add('FTP_NAMES_ALIKE', path);
  let isMade = false;
  const make = line.inTurn(async (commands) => {
    isMade ||= await commands.makeDirectory(target, false);
    if (isMade && rights !== undefined) await limitFolder(commands, target, rights);
    return isMade;
  });
  const isNew = await make.catch((error) => requireFolderOf(line, target, error));
  const standing = isNew ? undefined : await namesIn(line, target);
  // What a link leads to is no part of the folder that the person has agreed to change.
  const link = folders.find((inner) => standing?.get(basename(inner.path))?.isSymbolicLink);
  if (link) throw new Refusal(say('FTP_PATH_IS_LINK', { path: posix.join(target, basename(link.path)) }));
  await new FolderUpload(line, folder, target, standing, options).run();
}

/** Sends the files and folders of one folder, which exists on the server. */
class FolderUpload {
  /** How many bytes of each file were sent, by the file's name. */
  private readonly sent = new Map<string, number>();
  /** Paths on the server that hold only a part of a new file, which could not be removed. */
  private readonly remaining = new Set<string>();
  /** The failure that has left a part of a file behind. Of several failures this is the one to tell. */
  private partRemains: PartRemains | undefined;
  private readonly alike = new AlikeNames();
  /** So many milliseconds the server's clock runs ahead of this machine's. */
  private clockAhead = 0;
  /** How many new files the server has refused in this folder; undefined once it has taken one. */
  private refusals: number | undefined = 0;

  constructor(
    private readonly line: FtpLine,
    private readonly folder: FolderTree,
    private readonly target: string,
    /** What the folder held before this upload. */
    private readonly standing: TakenNames,
    private readonly options: FolderOptions,
  ) {}

  async run(): Promise<void> {
    const { line, folder, target, standing, options } = this;
    const files = await this.findMissing();
    for (let start = 0; start < files.length; start += NOTED_AT_ONCE) {
      const some = files.slice(start, start + NOTED_AT_ONCE);
      const storeSome = async () => {
        const storeOne = (file: ReadFile) => {
          const storing = this.alike.inTurn(file.path, () => this.storeFile(file));
          return this.unlessRefused(file.path, storing);
        };
        await eachAtOnce(readAhead(some), FILES_AT_ONCE, storeOne).catch((error) => {
          throw this.partRemains ?? error;
        });
      };
      // In a folder that existed before, a name may be noted as a new file's only if it is free, which turns
      // out when that file is sent.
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

  /**
   * Finds the files that are to be sent. One that an earlier attempt has sent, and somebody has changed
   * since, is theirs and stays.
   */
  private async findMissing(): Promise<FoundFile[]> {
    const { line, target, standing, options } = this;
    const { files } = this.folder;
    const { attempt, skipped, sentPaths, progress } = options;
    const { earlier } = attempt;
    if (!standing || !earlier) return files;
    const [listedTime, ahead] = await line.inTurn(async (commands) => [
      await timesIn(commands, target, [...standing.values()]),
      (await whatIsMade(commands, posix.join(target, 'file')))?.clockAhead ?? 0,
    ]);
    this.clockAhead = ahead;
    const missing: FoundFile[] = [];
    for (const file of files) {
      const found = standing.get(basename(file.path));
      const state = found && (await this.stateOf(file, found, listedTime(found), earlier));
      if (!found || state === 'to replace') {
        attempt.arrived.delete(file.path);
        missing.push(file);
        continue;
      }
      if (state === 'theirs') skipped.add('REPLACED_CHANGED', file.path);
      sentPaths.add(posix.join(target, found.name));
      progress?.skip(file.size);
    }
    return missing;
  }

  /**
   * Tells what is on the server under the name of a file. `time` is when that was changed last, as far as the
   * listing tells.
   */
  private async stateOf(
    { path, size, changed }: FoundFile,
    found: FileInfo,
    time: number,
    { since, until, asked, seen }: EarlierAttempts,
  ): Promise<'sent' | 'theirs' | 'to replace'> {
    const { arrived } = this.options.attempt;
    const there = posix.join(this.target, found.name);
    const sent = arrived.get(path);
    if (!sent) {
      const mayBeSent = !arrived.isWhole && changed < since && time >= since && time <= until;
      const isSame = found.isFile && found.size === size;
      if (mayBeSent && isSame) return 'sent';
      // An earlier run of the program may have sent an older version, though not after its end.
      const mayBeOlder = !arrived.isWhole && changed >= since;
      const ours = mayBeOlder ? Math.max(seen, until) : seen;
      const isAnswered = time > until && asked > until;
      if (isAnswered || time - this.clockAhead + MINUTE_MS <= ours) return 'to replace';
      return this.line.inTurn(async (commands) => {
        if (!(await isChangedSince(commands, there, ours))) return 'to replace';
        // The last file may have arrived although its answer was lost.
        if (isSame) return changed < since ? 'sent' : 'to replace';
        return (await compareArrived(commands, there, size, path)) === 'part' ? 'to replace' : 'theirs';
      });
    }
    // A listing may tell only the minute, in which a change may have come after the person's answer, too.
    const isNew = () => this.line.inTurn((commands) => isChangedSince(commands, there, asked));
    if (time > until && !(await isNew())) return 'to replace';
    if (!found.isFile || found.size !== sent.size) return 'theirs';
    return changed === sent.changed ? 'sent' : 'to replace';
  }

  private async storeFile({ path, rights, changed, bytes }: ReadFile): Promise<void> {
    const { line, standing, options } = this;
    const { skipped, sentPaths, attempt } = options;
    const name = basename(path);
    const file = posix.join(this.target, name);
    if (await sentPaths.meets(line, file)) return skipped.add('FTP_NAMES_ALIKE', path);
    const content = bytes ? inMemory(bytes, path, rights) : await contentOf(path).catch(unreadable);
    if (!content) return skipped.add('LOCAL_FILES_UNREADABLE', path);
    const isNew = !standing?.has(name);
    if (isNew && (this.refusals ?? 0) >= REFUSALS_OF_ALL) return skipped.add('FTP_FILES_NOT_TAKEN', path);
    const progress = options.progress?.ofFile();
    const how = { ...options, progress, onOpenToOthers: () => skipped.add('FTP_OPEN_TO_OTHERS', path) };
    const isSmallFile = bytes !== undefined;
    if (standing?.get(name)?.isSymbolicLink)
      await line.inTurn((commands) => replaceLink(commands, file, content, how));
    else
      await storeLocal(line, content, file, standing, {
        ...how,
        begunAt: attempt.begunAt,
        isComparedLater: isSmallFile,
        isNoted: isSmallFile && !standing,
        keepPart: isSmallFile ? undefined : attempt.keepPart,
      });
    if (isNew) this.refusals = undefined;
    this.sent.set(name, content.size);
    attempt.arrived.set(path, { changed, size: content.size });
  }

  /**
   * Waits for one file or folder. One that the server refuses, or that can't take its place there, is left
   * out and holds up nothing else.
   */
  private async unlessRefused(path: string, storing: Promise<void>): Promise<void> {
    try {
      await storing;
    } catch (error) {
      if (error instanceof PartRemains) {
        this.partRemains ??= error;
        this.remaining.add(error.path);
      }
      if (isTargetChanged(error) || error instanceof NameTaken)
        return this.options.skipped.add('REPLACED_CHANGED', path);
      if (!isNotTaken(error)) throw error;
      if (this.refusals !== undefined && !this.standing?.has(basename(path))) this.refusals += 1;
      this.options.skipped.add('FTP_FILES_NOT_TAKEN', path);
    }
  }

  /**
   * Compares the sizes of all files that were sent, in one listing: asking about each would take as long as
   * sending a small one.
   */
  private async requireAllStored(): Promise<void> {
    const { line, target, folder, options } = this;
    const stored = await namesIn(line, target);
    for (const [name, bytes] of this.sent) {
      if ((stored.get(name)?.size ?? -1) >= bytes) continue;
      // A hidden file isn't listed, so it is asked about by its name.
      const path = posix.join(target, name);
      if (await line.inTurn((commands) => isStored(commands, path, bytes))) continue;
      const source = join(folder.path, name);
      const state = await line.inTurn((commands) => compareArrived(commands, path, bytes, source));
      if (state !== 'part') continue;
      options.attempt.arrived.delete(source);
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
