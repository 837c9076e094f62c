/**
 * The one list of what lies for a time beside somebody's files: copies that aren't whole yet, archives, and originals
 * that were set aside, on this machine and on servers, with the connections that are at work there. Each is written
 * down before it is made, so that no kill, no cut and no crash leaves one that nobody knows:
 *
 *     using copy = noteBeside(THIS_MACHINE, { kind: 'copy', path });
 *     ...            // make it, and give it its name
 *     copy.forget(); // nothing lies there any more
 *
 * What isn't forgotten at the end of its block is left: `tidyUp` takes care of it at the next start of the program, or
 * at the next connection with its server.
 */
import { randomUUID } from 'node:crypto';
import { posix } from 'node:path';
import { eq } from 'drizzle-orm';
import { sendToPage } from '../../common/common';
import { lazy } from '../../common/lazy';
import { FileBesideEntity } from '../../entity/file_beside';
import type { FileBeside } from '../../types/file_beside';
import type { KeptFile } from '../../types/kept_file';
import { emptyLogLater, transferDatabase } from '../database/transfers';
import { hostOf, THIS_MACHINE } from '../place';
import { placeNow } from '../proxy/stored_place';

/** Stands between a task's id and a file's path, when the part belongs to only one file of the task. */
export const IN_TASK = '\0';

type Part = Extract<FileBeside, { kind: 'part' }>;
export type NewFiles = Extract<FileBeside, { kind: 'new files' }>;

/** What `tidyUp` can do in a place. */
export interface PlaceAccess {
  exists(path: string): Promise<boolean>;
  /** Removes a path with all that is in it. */
  remove(path: string): Promise<unknown>;
  /** Fails when the new name is taken. */
  rename(path: string, newPath: string): Promise<unknown>;
  /**
   * Brings a copy into a file to its end, and removes the content that was copied. Gives false when the
   * content has to stay.
   */
  finish?(content: Extract<FileBeside, { kind: 'content' }>): Promise<boolean>;
  /** Removes new files that were cut off. Gives those that may be incomplete and have to stay. */
  removeParts?(sent: NewFiles): Promise<NewFiles | undefined>;
  /** Ends a lost connection on the server, with what runs for it. */
  end?(connection: Extract<FileBeside, { kind: 'connection' }>): Promise<unknown>;
}

/** A noted file that somebody has in hand. Disposing of it says that they have left it. */
export interface NotedFile extends Disposable {
  /** The file is about to become something else. */
  turnInto(file: FileBeside): void;
  /** Nothing lies at the path any more. */
  forget(): void;
}

/** A rename that was sent over a line that is lost now can still be carried out for so long. */
const MAY_COME_MS = 60_000;

interface Entry {
  place: string;
  file: FileBeside;
  isHeld: boolean;
  /**
   * Since when nobody has the file in hand, by `performance.now()`; undefined for files that an earlier run
   * has left.
   */
  leftAt?: number;
}

class FilesBeside {
  private readonly entries = new Map<string, Entry>();
  /** The ids of the files that the person is told of. */
  private readonly shown = new Set<string>();
  private isRead = false;

  note(place: string, file: FileBeside): NotedFile {
    const id = randomUUID();
    this.save(id, place, file);
    return this.hold(id, { place, file, isHeld: true });
  }

  /** Takes in hand everything that somebody has left in a place. */
  takeLeft(place: string): { id: string; file: FileBeside; noted: NotedFile; mayCome: boolean }[] {
    this.read();
    const left = [...this.entries].filter(
      ([, { place: itsOwn, file, isHeld }]) => itsOwn === place && !isHeld && file.kind !== 'part',
    );
    return left.map(([id, entry]) => {
      const { file, leftAt = Number.NEGATIVE_INFINITY } = entry;
      return { id, file, noted: this.hold(id, entry), mayCome: performance.now() - leftAt < MAY_COME_MS };
    });
  }

  takePart(place: string, task: string): { file: Part; noted: NotedFile } | undefined {
    this.read();
    for (const [id, entry] of this.entries) {
      const { file } = entry;
      if (file.kind !== 'part' || file.task !== task || entry.place !== place || entry.isHeld) continue;
      return { file, noted: this.hold(id, entry) };
    }
    return undefined;
  }

  /** Lets the parts of tasks that are over be tidied away from now on. Gives the places of these parts. */
  dropParts(isOver: (task: string) => boolean): Set<string> {
    this.read();
    const places = new Set<string>();
    for (const [id, entry] of this.entries) {
      const { file, place, isHeld } = entry;
      if (file.kind !== 'part' || isHeld || !isOver(file.task.split(IN_TASK)[0] ?? '')) continue;
      entry.file = { kind: 'copy', path: file.path };
      this.save(id, place, entry.file);
      places.add(place);
    }
    return places;
  }

  /** Tells whether something that was left in a place may still write there. */
  isAtWork(place: string): boolean {
    this.read();
    return [...this.entries].some(
      ([id, { place: itsOwn, file, isHeld }]) =>
        itsOwn === place &&
        !isHeld &&
        (file.kind === 'connection' || (file.kind === 'content' && !this.shown.has(id))),
    );
  }

  copiesIn(place: string, folder: string): string[] {
    return [...this.entries.values()].flatMap(({ place: itsOwn, file: { kind, path }, isHeld }) => {
      const name = posix.basename(path);
      const isThere = itsOwn === place && posix.join(folder, name) === path;
      return isThere && (kind === 'part' || (kind === 'copy' && isHeld)) ? [name] : [];
    });
  }

  kept(): KeptFile[] {
    return [...this.shown].flatMap((id): KeptFile[] => {
      const entry = this.entries.get(id);
      if (!entry) return [];
      const { place, file } = entry;
      const about = { id, path: file.path, server: hostOf(place) };
      if (file.kind === 'original') return [{ ...about, name: file.name }];
      if (file.kind === 'content') return [{ ...about, name: file.into }];
      if (file.kind !== 'new files') return [];
      return file.files.map(({ name }) => ({ ...about, path: posix.join(file.path, name), name: null }));
    });
  }

  showKept(id: string): void {
    this.shown.add(id);
    sendToPage('kept_files', this.kept());
  }

  dismiss(ids: string[]): void {
    for (const id of ids) {
      this.shown.delete(id);
      this.entries.delete(id);
      this.drop(id);
    }
    sendToPage('kept_files', this.kept());
  }

  private hold(id: string, entry: Entry): NotedFile {
    entry.isHeld = true;
    this.entries.set(id, entry);
    return {
      turnInto: (file) => {
        this.save(id, entry.place, file);
        entry.file = file;
      },
      forget: () => {
        this.entries.delete(id);
        this.drop(id);
      },
      [Symbol.dispose]: () => {
        entry.isHeld = false;
        entry.leftAt ??= performance.now();
      },
    };
  }

  /** Reads what earlier runs of the program have left. */
  private read(): void {
    if (this.isRead) return;
    try {
      const rows = transferDatabase().select().from(FileBesideEntity).all();
      this.isRead = true;
      for (const { id, place, record } of rows) {
        if (this.entries.has(id)) continue;
        this.entries.set(id, { place: placeNow(place), file: JSON.parse(record), isHeld: false });
      }
    } catch (error) {
      console.error('files beside:', error);
    }
  }

  /**
   * A full disk or a damaged list must keep nobody from saving a text on a server, and this run knows of its
   * copies all the same. An original is set aside only once its entry is on the disk, also after a power cut.
   */
  private save(id: string, place: string, file: FileBeside): void {
    try {
      const database = transferDatabase();
      const row = { id, place, record: JSON.stringify(file) };
      const isOriginal = file.kind === 'original';
      if (isOriginal) database.$client.pragma('synchronous = FULL');
      try {
        database
          .insert(FileBesideEntity)
          .values(row)
          .onConflictDoUpdate({ target: FileBesideEntity.id, set: row })
          .run();
      } finally {
        if (isOriginal) database.$client.pragma('synchronous = NORMAL');
      }
      emptyLogLater(database);
    } catch (error) {
      if (file.kind === 'original') throw error;
      console.error('files beside:', error);
    }
  }

  private drop(id: string): void {
    try {
      const database = transferDatabase();
      database.delete(FileBesideEntity).where(eq(FileBesideEntity.id, id)).run();
      emptyLogLater(database);
    } catch (error) {
      // The entry stays. The next run looks for its file, and finds nothing.
      console.error('files beside:', error);
    }
  }
}

const filesBeside = lazy(() => new FilesBeside());

/**
 * Notes down a file that is to lie beside somebody's for a time. Call this before the file is made. Fails
 * only for an original, which then stays where it is.
 */
export const noteBeside = (place: string, file: FileBeside): NotedFile => filesBeside().note(place, file);

/** Takes in hand what the task's last attempt has left of a large file; see `kept_part`. */
export const takePart = (place: string, task: string) => filesBeside().takePart(place, task);

/**
 * No attempt of these tasks follows: their parts are tidied away from now on. Gives the places of these
 * parts.
 */
export const dropParts = (isOver: (task: string) => boolean): Set<string> => filesBeside().dropParts(isOver);

/**
 * The names of the copies and parts in a server's folder that are still needed. Lists of files leave them
 * out.
 */
export const copiesIn = (place: string, folder: string): string[] => filesBeside().copiesIn(place, folder);

/** All files that one piece of work has lying beside files of this machine. */
export class LyingBeside implements Disposable {
  /** The noted files by their paths. */
  protected readonly noted = new Map<string, NotedFile>();

  become(files: FileBeside[]): void {
    for (const [path, noted] of this.noted) {
      if (files.some((file) => file.path === path)) continue;
      this.noted.delete(path);
      noted.forget();
    }
    for (const file of files)
      if (!this.noted.has(file.path)) this.noted.set(file.path, noteBeside(THIS_MACHINE, file));
  }

  /** Files that are still there have been left. */
  [Symbol.dispose](): void {
    for (const noted of this.noted.values()) noted[Symbol.dispose]();
  }
}

/** Gives `use` a path for a copy that is needed only meanwhile, and removes the copy afterwards. */
export async function withCopyBeside<T>(
  place: string,
  path: string,
  remove: (path: string) => Promise<unknown>,
  use: (path: string) => Promise<T>,
): Promise<T> {
  using noted = noteBeside(place, { kind: 'copy', path });
  try {
    return await use(path);
  } finally {
    // A removal that fails is tried again later. The caller hears what went wrong before it.
    await remove(path).then(
      () => noted.forget(),
      () => {},
    );
  }
}

/**
 * The places that are being tidied up. Another call for the same place waits for the first one, and looks
 * again.
 */
const tidying = new Map<string, Promise<void>>();

/** Takes care of what was left in a place. What can't be done now is tried again the next time. */
export function tidyUp(place: string, access: PlaceAccess): Promise<void> {
  const earlier = tidying.get(place) ?? Promise.resolve();
  const turn = earlier
    .then(() => tidyLeft(place, access))
    .finally(() => tidying.get(place) === turn && tidying.delete(place));
  tidying.set(place, turn);
  return turn;
}

/** Tells whether nothing that was left in a place is being tidied up there, or may still write. */
export const isTidy = (place: string): boolean => !tidying.has(place) && !filesBeside().isAtWork(place);

async function tidyLeft(place: string, access: PlaceAccess): Promise<void> {
  const left = filesBeside().takeLeft(place);
  const isConnection = ({ file }: (typeof left)[number]) => file.kind === 'connection';
  // Connections that may still write are ended first.
  for (const some of [left.filter(isConnection), left.filter((one) => !isConnection(one))]) {
    await Promise.all(
      some.map(async ({ id, file, noted, mayCome }) => {
        using _held = noted;
        const end = await tidy(file, noted, access, mayCome).catch(() => 'later');
        if (end === 'done') noted.forget();
        if (end === 'kept') filesBeside().showKept(id);
      }),
    );
  }
}

async function tidy(
  file: FileBeside,
  noted: NotedFile,
  access: PlaceAccess,
  mayCome: boolean,
): Promise<'done' | 'kept' | 'later'> {
  const { kind, path } = file;
  // A rename on its way may still bring an original here. If that were forgotten now, it would lie there
  // without anybody knowing.
  if (!(await access.exists(path))) return kind === 'original' && mayCome ? 'later' : 'done';
  if (kind === 'connection') await access.end?.(file);
  else if (kind === 'copy') await access.remove(path);
  else if (kind === 'content') return (await access.finish?.(file)) ? 'done' : 'kept';
  else if (kind === 'new files') {
    const kept = await access.removeParts?.(file);
    if (kept) noted.turnInto(kept);
    return kept ? 'kept' : 'done';
  } else if (kind === 'original') {
    if (await access.exists(file.name)) return 'kept';
    await access.rename(path, file.name);
  }
  return 'done';
}

/**
 * The files that had to stay, because somebody has put another one in their place meanwhile. They are listed
 * until the person has read of them.
 */
export const keptFiles = (): KeptFile[] => filesBeside().kept();

export const dismissKeptFiles = (ids: string[]): void => filesBeside().dismiss(ids);
