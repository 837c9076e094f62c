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

/** Milliseconds. What arrives between two notes is sent once more after a crash. */
const NOTE_EVERY = 1000;

interface CopyRules {
  /** See `class/place`. */
  place: string;
  remove(path: string): Promise<unknown>;
}

/** A file that lies beside its target until it is whole. */
export class CopyBeside {
  protected path = '';
  protected noted: NotedFile | undefined;

  constructor(private readonly copy: CopyRules) {}

  /** Gives where the file lies, and how many of its bytes are there from the beginning on. */
  async begin(newPath: string): Promise<{ path: string; done: number }> {
    this.path = newPath;
    this.noted = noteBeside(this.copy.place, { kind: 'copy', path: newPath });
    return { path: newPath, done: 0 };
  }

  /** Begins one for `use`. Afterwards it has its name, is kept for another attempt, or is gone. */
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

  /** It lies there no longer. */
  forget(): void {
    this.noted?.forget();
    this.noted = undefined;
  }

  async end(_error: unknown): Promise<void> {
    await this.discard();
  }

  /** False when that has to wait for the next connection. Whatever went wrong before is what to tell. */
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
  /** Its id; of a file in a folder the path in that follows, after `IN_TASK`. */
  task: string;
  /** Differs as soon as the source does. */
  source: string;
  /** Whether what lies at the path still holds the source's first bytes. */
  holds(path: string, bytes: number): Promise<boolean>;
  /** After this failure another attempt may go on; after any other nothing is left. */
  maySurvive(error: unknown): boolean;
}

export class KeptPart extends CopyBeside {
  /** So many bytes have arrived, from the beginning on. */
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

  /** What lies there already needs no more room. */
  get arrivedEarlier(): number {
    const left = takePart(this.rules.place, this.rules.task);
    left?.noted[Symbol.dispose]();
    return left?.file.done ?? 0;
  }

  /** All before this byte has arrived. */
  confirm(done: number): void {
    const { noted, path, notedAt, done: before } = this;
    if (!noted) return;
    this.done = done;
    const now = performance.now();
    // Another one has begun there, of which so much isn't there yet.
    const isLess = done < before;
    if (!isLess && now - notedAt < NOTE_EVERY) return;
    this.notedAt = now;
    const { task, source } = this.rules;
    noted.turnInto({ kind: 'part', path, task, source, done });
  }

  override async end(error: unknown): Promise<void> {
    const { noted, path, done } = this;
    const { task, source, maySurvive } = this.rules;
    // That the line is lost may show only in this attempt.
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
