/**
 * A large file that is cut off on its way goes on from there: what has arrived stays beside the target until its task is
 * done, canceled or forgotten. The next attempt finds it by its task, and takes it up when neither it nor the source has
 * changed.
 *
 *     const part = new KeptPart({ place, task, source, holds, remove, maySurvive });
 *     await part.hold(newPath, async (path, done) => {
 *       ... // write what comes after the first `done` bytes, say `part.confirm(bytes)` meanwhile, and give it its name
 *     });
 */
import { type NotedFile, noteBeside, takePart } from './files_beside';

/**
 * The time between two notes of how much has arrived, in milliseconds. What comes in between is sent once
 * more after a crash.
 */
const NOTE_EVERY = 1000;

interface CopyRules {
  /** The machine on which the file lies, see `class/place`. */
  place: string;
  remove(path: string): Promise<unknown>;
}

/** A file that lies beside its target until it is whole. */
export class CopyBeside {
  protected path = '';
  protected noted: NotedFile | undefined;

  constructor(private readonly copy: CopyRules) {}

  /** Gives where the file lies, and how many of its first bytes are there. */
  async begin(newPath: string): Promise<{ path: string; done: number }> {
    this.path = newPath;
    this.noted = noteBeside(this.copy.place, { kind: 'copy', path: newPath });
    return { path: newPath, done: 0 };
  }

  /** Begins a file for `use`. Afterwards the file has its name, is kept for another attempt, or is gone. */
  async hold(newPath: string, use: (path: string, done: number) => Promise<void>): Promise<void> {
    const { path, done } = await this.begin(newPath);
    try {
      await use(path, done);
      await this.discard();
    } catch (error) {
      await this.end(error);
      throw error;
    }
  }

  /** The file lies there no longer. */
  forget(): void {
    this.noted?.forget();
    this.noted = undefined;
  }

  async end(_error: unknown): Promise<void> {
    await this.discard();
  }

  /**
   * Removes the file. Gives false when that has to wait for the next connection, which is no failure to
   * report.
   */
  async discard(): Promise<boolean> {
    const { noted, path } = this;
    using _held = noted;
    this.noted = undefined;
    try {
      noted?.turnInto({ kind: 'copy', path });
      await this.copy.remove(path);
      noted?.forget();
      return true;
    } catch {
      return false;
    }
  }
}

export interface PartRules extends CopyRules {
  /** The task's id. For a file in a folder, `IN_TASK` and the file's path in that folder follow. */
  task: string;
  /** A text that differs as soon as the source does. */
  source: string;
  /** Tells whether the file at the path still holds the source's first bytes. */
  holds(path: string, bytes: number): Promise<boolean>;
  /** Tells whether another attempt may go on after this failure. After any other one nothing is left. */
  maySurvive(error: unknown): boolean;
}

export class KeptPart extends CopyBeside {
  /** So many of the file's first bytes have arrived. */
  done = 0;
  private notedAt = 0;

  constructor(private readonly rules: PartRules) {
    super(rules);
  }

  override async begin(newPath: string): Promise<{ path: string; done: number }> {
    const { place, task, source, holds } = this.rules;
    const left = takePart(place, task);
    if (left) {
      const { path, done, source: itsSource } = left.file;
      this.take(left.noted, path, done);
      const isUsable = itsSource === source && folderOf(path) === folderOf(newPath) && done > 0;
      if (isUsable && (await holds(path, done).catch(() => false))) return { path, done };
      await this.discard();
    }
    this.take(noteBeside(place, { kind: 'part', path: newPath, task, source, done: 0 }), newPath, 0);
    return { path: newPath, done: 0 };
  }

  /** The bytes that an earlier attempt has left there, which need no more room. */
  get arrivedEarlier(): number {
    const left = takePart(this.rules.place, this.rules.task);
    left?.noted[Symbol.dispose]();
    return left?.file.done ?? 0;
  }

  /** Notes that all bytes before this one have arrived. */
  confirm(done: number): void {
    const { noted, path, notedAt, done: before } = this;
    if (!noted) return;
    this.done = done;
    const now = performance.now();
    // Fewer bytes than before mean that another file has begun there, which is noted at once.
    const isLess = done < before;
    if (!isLess && now - notedAt < NOTE_EVERY) return;
    this.notedAt = now;
    const { task, source } = this.rules;
    noted.turnInto({ kind: 'part', path, task, source, done });
  }

  override async end(error: unknown): Promise<void> {
    const { noted, path, done } = this;
    const { task, source, maySurvive } = this.rules;
    // Only the attempt to remove the file may show that the line is lost.
    if (!maySurvive(error) && ((await this.discard()) || !maySurvive(error))) return;
    noted?.turnInto({ kind: 'part', path, task, source, done });
    noted?.[Symbol.dispose]();
    this.noted = undefined;
  }

  override discard(): Promise<boolean> {
    this.done = 0;
    return super.discard();
  }

  private take(noted: NotedFile, path: string, done: number): void {
    Object.assign(this, { noted, path, done, notedAt: performance.now() });
  }
}

const folderOf = (path: string) => path.replace(/[^/\\]*$/, '');
