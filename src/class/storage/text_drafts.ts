import { randomUUID } from 'node:crypto';
import type { Stats } from 'node:fs';
import { lstat, mkdir, open, opendir, rename, rm, utimes } from 'node:fs/promises';
import { join, posix, sep } from 'node:path';
import { isDiskFull } from '../../common/errors';
import { LocalError } from '../../local/local_error';
import { movedPath } from '../../rules/moved_path';
import { THIS_MACHINE } from '../place';
import {
  type DraftFacts,
  encodeDraft,
  isDraftOutdated,
  readDraft,
  readDraftFacts,
  type TextDraft,
} from './draft_file';

/** With escapes a text can be four times as long as in its file. */
const MAX_DRAFT_BYTES = 16 * 1024 * 1024;
const MAX_TOTAL_BYTES = 64 * 1024 * 1024;
const MAX_DRAFTS = 20;
/**
 * So many entries of any kind may be in the folder. Only this program puts something there, so more of them
 * are a mistake.
 */
const MAX_ENTRIES = 128;
/** A draft that is older gives its room to a new one that finds none. */
const LIFE_MS = 7 * 24 * 60 * 60 * 1000;

const DRAFT = /^([0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12})\.json$/;
/** The name of a file whose write was cut off by a crash. */
const PENDING = /^[0-9a-f-]{36}\.pending$/;

interface Entry {
  file: string;
  info: Stats;
  /** The id in a draft's name; undefined for other files. */
  draftId: string | undefined;
}

/**
 * Texts that were typed and not saved, each in a file of its own, for the next time that somebody opens the
 * file they belong to. One thing is done at a time, so that the limits hold whoever writes.
 */
export class TextDrafts {
  #queue: Promise<unknown> = Promise.resolve();

  constructor(private readonly folder: string) {}

  /** Gives null where the draft isn't there, or is damaged. */
  read(draftId: string): Promise<TextDraft | null> {
    return this.#inTurn(async () => {
      const entry = (await this.#scan()).find((one) => one.draftId === draftId);
      return entry ? readDraft(entry.file, draftId) : null;
    });
  }

  /** Gives the newest draft for exactly this path, without those that an open text still writes. */
  latest(
    place: string,
    path: string,
    isWritten: (draftId: string) => boolean = () => false,
  ): Promise<TextDraft | null> {
    return this.#inTurn(async () => {
      const drafts = await readable(await this.#scan());
      const candidates = drafts.filter(
        (draft) => draft.place === place && draft.path === path && !isWritten(draft.draftId),
      );
      candidates.sort((one, other) => other.updatedAt - one.updatedAt);
      for (const { draftId } of candidates) {
        const draft = await readDraft(this.#fileOf(draftId), draftId);
        if (draft) return draft;
      }
      return null;
    });
  }

  /** Lists all drafts, also when they are too many for anything else. */
  list(): Promise<DraftFacts[]> {
    return this.#inTurn(async () => readable(await this.#entries()));
  }

  /** Changes the paths in the drafts when a file, or a folder that holds some, has another path. */
  follow(place: string, from: string, to: string): Promise<void> {
    return this.#inTurn(async () => {
      for (const facts of await readable(await this.#scan())) {
        const path = movedPath(facts.path, from, to, place === THIS_MACHINE ? sep : posix.sep);
        if (facts.place !== place || path === facts.path) continue;
        const file = this.#fileOf(facts.draftId);
        const draft = await readDraft(file, facts.draftId);
        if (draft) await this.#write(file, encodeDraft({ ...draft, path }));
      }
    });
  }

  /** Stores a draft in the place of an older one with the same id. */
  save(draft: TextDraft): Promise<void> {
    return this.#inTurn(async () => {
      try {
        const others = (await this.#scan()).filter(({ draftId }) => draftId && draftId !== draft.draftId);
        if (others.some(({ info }) => !info.isFile())) throw notWritten();
        const content = encodeDraft(draft);
        const replaced = content.length > MAX_DRAFT_BYTES ? undefined : inTheWay(others, content.length);
        if (!replaced) throw new LocalError('LOCAL_RESOURCE_LIMIT');
        await this.#write(this.#fileOf(draft.draftId), content);
        for (const { file } of replaced) await rm(file);
      } catch (error) {
        throw error instanceof LocalError || isDiskFull(error) ? error : notWritten();
      }
    });
  }

  /**
   * Encrypts drafts anew that were written with another key than the one in force. They get neither older nor
   * younger by it.
   */
  renewSecrets(): Promise<void> {
    return this.#inTurn(async () => {
      for (const { file, draftId, info } of (await this.#entries()).filter(isDraft)) {
        const draft = draftId && (await isDraftOutdated(file)) ? await readDraft(file, draftId) : null;
        if (!draft) continue;
        await this.#write(file, encodeDraft(draft));
        await utimes(file, info.atime, info.mtime);
      }
    });
  }

  /** Removes a draft. One that isn't there is fine. */
  discard(draftId: string): Promise<void> {
    return this.#inTurn(async () => {
      await this.#prepare();
      await rm(this.#fileOf(draftId), { force: true }).catch(() => {
        throw notWritten();
      });
    });
  }

  /** Completes when all that was asked for so far has been done. */
  async settle(): Promise<void> {
    await this.#queue;
  }

  #inTurn<T>(work: () => Promise<T>): Promise<T> {
    const turn = this.#queue.then(work);
    this.#queue = turn.catch(() => undefined);
    return turn;
  }

  #fileOf(draftId: string): string {
    return join(this.folder, `${draftId}.json`);
  }

  async #prepare(): Promise<void> {
    await mkdir(this.folder, { recursive: true, mode: 0o700 });
    if (!(await lstat(this.folder)).isDirectory()) throw notWritten();
  }

  /** Lists the folder. What nobody can read any more is removed when it is old. */
  async #scan(): Promise<Entry[]> {
    const entries = await this.#entries(MAX_ENTRIES);
    const kept: Entry[] = [];
    for (const entry of entries) {
      const { file, info } = entry;
      const isOurs = info.isFile() && info.size <= MAX_DRAFT_BYTES;
      if (isOurs && isOld(entry) && (await readable([entry])).length === 0) await rm(file);
      else kept.push(entry);
    }
    return kept;
  }

  /** Lists only files that this store has made, by their names; all else is counted and left alone. */
  async #entries(limit = Number.POSITIVE_INFINITY): Promise<Entry[]> {
    await this.#prepare();
    const entries: Entry[] = [];
    let count = 0;
    for await (const { name } of await opendir(this.folder)) {
      if (++count > limit) throw new LocalError('LOCAL_RESOURCE_LIMIT');
      const draftId = DRAFT.exec(name)?.[1];
      const file = join(this.folder, name);
      if (draftId || PENDING.test(name)) entries.push({ file, draftId, info: await lstat(file) });
    }
    return entries;
  }

  /** Writes a draft. The older one stays until the new one is whole and on the disk. */
  async #write(file: string, content: Buffer): Promise<void> {
    const pending = join(this.folder, `${randomUUID()}.pending`);
    try {
      const handle = await open(pending, 'wx', 0o600);
      try {
        await handle.writeFile(content);
        await handle.sync();
      } finally {
        await handle.close();
      }
      await rename(pending, file);
    } finally {
      await rm(pending, { force: true });
    }
  }
}

const isDraft = ({ draftId, info }: Entry) =>
  draftId !== undefined && info.isFile() && info.size <= MAX_DRAFT_BYTES;

const isOld = ({ info }: Entry) => info.mtimeMs < Date.now() - LIFE_MS;

/**
 * The old drafts that have to go before there is room for `size` bytes more, the oldest first. Undefined when
 * there is no room even without them.
 */
function inTheWay(drafts: Entry[], size: number): Entry[] | undefined {
  const kept = drafts.toSorted((one, other) => other.info.mtimeMs - one.info.mtimeMs);
  const going: Entry[] = [];
  const total = () => kept.reduce((sum, { info }) => sum + info.size, size);
  while (kept.length >= MAX_DRAFTS || total() > MAX_TOTAL_BYTES) {
    const oldest = kept.pop();
    if (!oldest || !isOld(oldest)) return undefined;
    going.push(oldest);
  }
  return going;
}

/** Describes the drafts that can be read. Damaged ones are never offered, and removed when they are old. */
async function readable(entries: Entry[]) {
  const facts = await Promise.all(
    entries.filter(isDraft).map(({ file, draftId = '' }) => readDraftFacts(file, draftId).catch(() => null)),
  );
  return facts.filter((draft) => draft !== null);
}

const notWritten = () => new LocalError('LOCAL_DRAFT_WRITE_FAILED');
