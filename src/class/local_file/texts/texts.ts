import { randomUUID } from 'node:crypto';
import { basename, dirname, join, relative, sep } from 'node:path';
import { anySignal } from '../../../common/any_signal';
import { requireHandle, sendToPage } from '../../../common/common';
import { isSha256, sha256 } from '../../../common/digest';
import { lazy } from '../../../common/lazy';
import { onQuit } from '../../../common/quit';
import { requireUuid } from '../../../local/checks';
import { LocalError } from '../../../local/local_error';
import { localFilePathKey, normalizeLocalFilePath } from '../../../local/path';
import { invalidRequest, requireFields } from '../../../local/requests';
import { movedPath } from '../../../rules/moved_path';
import type {
  LocalTextDocument,
  LocalTextDraftInfo,
  LocalTextDraftReceipt,
  LocalTextSaveResult,
} from '../../../types/local_file_editing';
import type { LocalIpcContext } from '../../../types/local_ipc_context';
import { callerSignal, onLocalIpcInvalidated } from '../../page_document/caller';
import { THIS_MACHINE } from '../../place';
import { TextDrafts } from '../../storage/text_drafts';
import { AnsweredRequests } from '../answered_requests';
import { CancelableRequests } from '../cancelable_requests';
import { type FileTask, FileWork } from '../file_work';
import { parseTextRequest } from '../open_request';
import { Places } from '../places';
import { commitText, destinationOf } from './text_commit';
import { bytesForFile, lineEndingOf, type TextForm, textForFile } from './text_form';
import { isTextFile, isWritable, readTextFile, readVersion, type TextVersion } from './text_version';

const LIMIT_MS = 15_000;
const MAX_SESSIONS = 16;
const MAX_READS = 16;
const MAX_READS_OF_DISK = 4;
/** So many saves are remembered. A page repeats a save only when it has missed the answer. */
const REMEMBERED_SAVES = 32;

const DRAFT_FIELDS = ['documentId', 'text', 'revision', 'version'] as const;

/** A text file that a page document edits. */
interface Session {
  readonly id: string;
  readonly owner: LocalIpcContext;
  readonly draftId: string;
  readonly saves: AnsweredRequests;
  /** The version that the file must still have when the text is saved. */
  version: TextVersion;
  form: TextForm;
  readOnly: boolean;
  /**
   * The number of the last draft or save. They count up together, so that an old draft is never stored after
   * a newer save.
   */
  revision: number;
  /** The draft or save that is being written. */
  running: { signal: AbortSignal & Disposable; abort(reason: LocalError): void } | null;
  isClosed: boolean;
}

/**
 * Text files that are being edited. A save replaces the whole file, and only if that is still what the edit
 * started from. Each text is first stored as a draft, which is removed after the save.
 */
export class LocalFileTexts {
  readonly #work = new FileWork(LIMIT_MS);
  readonly #reads = new CancelableRequests('LOCAL_REQUEST_CONFLICT');
  readonly #reading = new Places(MAX_READS, MAX_READS_OF_DISK);
  readonly #sessions = new Map<string, Session>();
  /** The paths of files that are being written. */
  readonly #written = new Set<string>();
  readonly #drafts: TextDrafts;

  constructor(draftsFolder: string) {
    this.#drafts = new TextDrafts(draftsFolder);
  }

  async readText(owner: LocalIpcContext, value: unknown): Promise<LocalTextDocument> {
    const { path, requestId, chosen } = parseTextRequest(value);
    // The id can be used again once nothing is running for the request.
    const request = this.#reads.open(owner, requestId);
    const read = async (task: FileTask): Promise<LocalTextDocument> => {
      using _reading = this.#reading.take(owner, path);
      this.#requireRoom();
      const draft = await this.#drafts.latest(THIS_MACHINE, path, (id) => this.#isWritten(id));
      // A draft keeps the encoding in which it was typed.
      const { text, ...file } = await readTextFile(path, task.signal, chosen ?? draft?.encoding);
      task.check();
      this.#requireRoom();
      const session = this.#open(owner, file);
      const { id, draftId, version, form, readOnly, revision } = session;
      const recovery = draft && {
        draftId: draft.draftId,
        text: draft.text,
        updatedAt: draft.updatedAt,
        // Drafts of earlier releases name the file's whole state instead of the digest of its content.
        baseVersion: draft.baseVersion === version.state ? version.digest : draft.baseVersion,
      };
      const facts = { path, name: basename(path), version: version.digest, ...form, readOnly, revision };
      return { documentId: id, draftId, ...facts, text, recovery };
    };
    return this.#work.run(request.signal, read, () => request[Symbol.dispose]());
  }

  cancelRead(owner: LocalIpcContext, requestId: unknown): void {
    callerSignal(owner);
    this.#reads.cancel(owner, requireUuid(requestId));
  }

  saveDraft(owner: LocalIpcContext, value: unknown): Promise<LocalTextDraftReceipt> {
    const request = requireFields(value, DRAFT_FIELDS);
    const session = this.#find(owner, request.documentId);
    const baseVersion = requireVersion(request.version);
    const text = textForFile(request.text, session.form);
    const { signal, revision } = begin(session, request.revision);
    return this.#work.run(
      signal,
      async () => ({
        draftId: session.draftId,
        updatedAt: await this.#saveDraft(session, text, baseVersion),
        revision,
      }),
      () => this.#end(session),
    );
  }

  saveText(owner: LocalIpcContext, value: unknown): Promise<LocalTextSaveResult> {
    return this.#saveOnce(owner, value, 'save', (session, signal, save) =>
      this.#save(session, signal, { ...save, path: session.version.path, isNew: false }),
    );
  }

  /**
   * Saves the text as a new file, which the document edits from then on. Null when the person has chosen no
   * name.
   */
  saveTextAs(owner: LocalIpcContext, value: unknown): Promise<LocalTextSaveResult | null> {
    return this.#saveOnce(owner, value, 'save as', async (session, signal, save) => {
      const path = await choosePath(session, signal).catch((error) => {
        this.#end(session);
        throw error;
      });
      if (path !== null) return this.#save(session, signal, { ...save, path, isNew: true });
      this.#end(session);
      return null;
    });
  }

  /** Any page document may discard a draft, since drafts outlive the one that they were typed in. */
  async discardDraft(owner: LocalIpcContext, value: unknown): Promise<void> {
    callerSignal(owner);
    const draftId = requireUuid(value);
    const isBeingWritten = [...this.#sessions.values()].some(
      (session) => session.draftId === draftId && session.running,
    );
    if (isBeingWritten) throw conflict();
    await this.#drafts.discard(draftId);
  }

  async listDrafts(owner: LocalIpcContext): Promise<LocalTextDraftInfo[]> {
    callerSignal(owner);
    const drafts = await this.#drafts.list();
    return drafts.map(({ draftId, path, updatedAt }) => ({ draftId, path, updatedAt }));
  }

  /** Call this when a file or folder has got another path, so that open and unsaved texts follow it. */
  async follow(from: string, to: string): Promise<void> {
    await Promise.all([...this.#sessions.values()].map((session) => followFile(session, from, to)));
    await this.#drafts.follow(THIS_MACHINE, from, to).catch((error) => {
      // The error is only logged, since the file has its new name all the same.
      console.error('local drafts:', error);
    });
    sendToPage('moved_files', { place: THIS_MACHINE, from, to });
  }

  /**
   * Like `follow`, for many files at once. The map has the new path for each old one; a folder stands for
   * everything in it.
   */
  async followEach(moved: ReadonlyMap<string, string>): Promise<void> {
    const drafts = await this.#drafts.list().catch((error) => {
      console.error('local drafts:', error);
      return [];
    });
    const here = drafts.filter(({ place }) => place === THIS_MACHINE).map(({ path }) => path);
    const open = [...this.#sessions.values()].map(({ version }) => version.path);
    for (const path of new Set([...here, ...open])) {
      let from = path;
      while (!moved.has(from) && from !== dirname(from)) from = dirname(from);
      const to = moved.get(from);
      if (to !== undefined) await this.follow(path, join(to, relative(from, path)));
    }
  }

  renewDrafts(): Promise<void> {
    return this.#drafts.renewSecrets();
  }

  /** Closes an open text. Its draft stays for the next time that the file is opened. */
  closeText(owner: LocalIpcContext, value: unknown): void {
    callerSignal(owner);
    const session = this.#sessions.get(requireUuid(value));
    if (!session) return;
    if (!isOwn(session, owner)) throw new LocalError('LOCAL_CALLER_FORBIDDEN');
    this.#close(session);
  }

  cleanupOwner(owner: LocalIpcContext): void {
    for (const session of this.#sessions.values()) if (isOwn(session, owner)) this.#close(session);
  }

  async shutdown(): Promise<void> {
    await this.#work.shutdown();
    await this.#drafts.settle();
  }

  #open(owner: LocalIpcContext, file: Pick<Session, 'version' | 'form' | 'readOnly'>): Session {
    const session: Session = {
      ...file,
      id: randomUUID(),
      owner,
      draftId: randomUUID(),
      saves: new AnsweredRequests(REMEMBERED_SAVES, 'LOCAL_REQUEST_INVALID'),
      revision: 0,
      running: null,
      isClosed: false,
    };
    this.#sessions.set(session.id, session);
    return session;
  }

  #find(owner: LocalIpcContext, documentId: unknown): Session {
    callerSignal(owner);
    const session = this.#sessions.get(requireUuid(documentId));
    if (!session || session.isClosed) throw new LocalError('LOCAL_TEXT_SESSION_EXPIRED');
    if (!isOwn(session, owner)) throw new LocalError('LOCAL_CALLER_FORBIDDEN');
    return session;
  }

  #close(session: Session): void {
    session.isClosed = true;
    session.running?.abort(new LocalError('LOCAL_OPERATION_CANCELED'));
    if (!session.running) this.#sessions.delete(session.id);
  }

  /** Ends the running draft or save. After that, it can't write anything more for the session. */
  #end(session: Session): void {
    session.running?.signal[Symbol.dispose]();
    session.running = null;
    if (session.isClosed) this.#sessions.delete(session.id);
  }

  #requireRoom(): void {
    if (this.#sessions.size >= MAX_SESSIONS) throw new LocalError('LOCAL_RESOURCE_LIMIT');
  }

  #saveOnce<T>(
    owner: LocalIpcContext,
    value: unknown,
    kind: string,
    run: (session: Session, signal: AbortSignal, save: Save) => Promise<T>,
  ): Promise<T> {
    const request = requireFields(value, [...DRAFT_FIELDS, 'requestId']);
    const session = this.#find(owner, request.documentId);
    const requestId = requireUuid(request.requestId);
    const text = textForFile(request.text, session.form);
    const signature = JSON.stringify([kind, request.version, request.revision, sha256(text)]);
    return session.saves.once(requestId, signature, () => {
      const baseVersion = requireVersion(request.version);
      const { signal, revision } = begin(session, request.revision);
      return run(session, signal, { text, baseVersion, revision });
    });
  }

  #save(
    session: Session,
    signal: AbortSignal,
    { text, baseVersion, revision, path, isNew }: Save & { path: string; isNew: boolean },
  ): Promise<LocalTextSaveResult> {
    return this.#work.run(
      signal,
      async (task) => {
        await this.#saveDraft(session, text, baseVersion);
        task.check();
        if (!isNew) await keepUp(session, baseVersion, task.signal);
        const { version: base } = session;
        const bytes = await bytesForFile(text, session.form);
        // A file with this content and name would never open as text again.
        if (isNew && !isTextFile(bytes, path)) throw new LocalError('LOCAL_FILE_UNSUPPORTED');
        const commit = { base, bytes, path, isNew };
        const destination = await destinationOf(commit);
        if (isNew && this.#isOpen(destination, session)) throw conflict();
        using _written = this.#lock(destination);
        session.version = await commitText(commit, destination, task);
        session.form = { ...session.form, lineEnding: lineEndingOf(text) };
        session.readOnly = !(await isWritable(session.version, session.form));
        await this.#drafts.discard(session.draftId).catch(() => {
          console.error('本机文件已保存，旧恢复草稿清理未完成。');
        });
        const { digest, info } = session.version;
        const { lineEnding } = session.form;
        const facts = { path, version: digest, size: Number(info.size), modifiedAt: Number(info.mtimeMs) };
        return { ...facts, revision, readOnly: session.readOnly, lineEnding };
      },
      () => this.#end(session),
    );
  }

  async #saveDraft(session: Session, text: string, baseVersion: string): Promise<number> {
    const updatedAt = Date.now();
    const { draftId, version, form } = session;
    await this.#drafts.save({
      draftId,
      place: THIS_MACHINE,
      path: version.path,
      text,
      encoding: form.encoding,
      baseVersion,
      updatedAt,
    });
    return updatedAt;
  }

  /** Whether an open document is writing this draft, so that it isn't offered to others. */
  #isWritten(draftId: string): boolean {
    return [...this.#sessions.values()].some((session) => session.draftId === draftId && !session.isClosed);
  }

  /** Whether the file is being edited in another document, whose text would be lost. */
  #isOpen(path: string, than: Session): boolean {
    return [...this.#sessions.values()].some(
      (other) =>
        other !== than &&
        !other.isClosed &&
        isOwn(other, than.owner) &&
        keyOf(other.version.realPath) === keyOf(path),
    );
  }

  #lock(path: string): Disposable {
    const key = keyOf(path);
    if (this.#written.has(key)) throw conflict();
    this.#written.add(key);
    return { [Symbol.dispose]: () => void this.#written.delete(key) };
  }
}

interface Save {
  text: string;
  baseVersion: string;
  revision: number;
}

export const localFileTexts = lazy(() => {
  const texts = new LocalFileTexts(join(requireHandle('shell').facts.userData, 'local-file-drafts'));
  onLocalIpcInvalidated((ended) => texts.cleanupOwner(ended));
  onQuit('local texts', () => texts.shutdown());
  return texts;
});

export const renewLocalDrafts = (): Promise<void> => localFileTexts().renewDrafts();

/** Begins a draft or save; only one may run for a session. The revision counts as used from here on. */
function begin(session: Session, revision: unknown): { signal: AbortSignal; revision: number } {
  if (session.running) throw conflict();
  if (typeof revision !== 'number' || !Number.isSafeInteger(revision) || revision < 1) throw invalidRequest();
  if (revision <= session.revision) throw conflict();
  session.revision = revision;
  const stop = new AbortController();
  const signal = anySignal(callerSignal(session.owner), stop.signal);
  session.running = { signal, abort: (reason) => stop.abort(reason) };
  return { signal, revision };
}

/** Lets the next save expect the file at its new path, unless somebody has changed it meanwhile. */
async function followFile(session: Session, from: string, to: string): Promise<void> {
  const path = movedPath(session.version.path, from, to, sep);
  if (path === session.version.path) return;
  const version = { ...session.version, path };
  session.version = version;
  const found = await readVersion(path, AbortSignal.timeout(LIMIT_MS)).catch(() => null);
  if (found?.version.digest === version.digest && session.version === version)
    session.version = found.version;
}

/**
 * Goes on from the file as it is now, if it still holds the text that was edited. Another program may have
 * changed its rights, or written the same text once more.
 */
async function keepUp(session: Session, baseVersion: string, signal: AbortSignal): Promise<void> {
  if (session.readOnly) throw new LocalError('LOCAL_FILE_READ_ONLY');
  const { version } = await readVersion(session.version.path, signal);
  if (baseVersion !== session.version.digest || version.digest !== baseVersion)
    throw new LocalError('LOCAL_FILE_CHANGED');
  if (!(await isWritable(version, session.form))) throw new LocalError('LOCAL_FILE_READ_ONLY');
  session.version = version;
}

/** This has no time limit, since a person decides. */
async function choosePath(session: Session, signal: AbortSignal): Promise<string | null> {
  const chosen = await requireHandle('shell').saveFile({ defaultPath: session.version.path });
  signal.throwIfAborted();
  return chosen === null ? null : normalizeLocalFilePath(chosen, process.platform);
}

function requireVersion(value: unknown): string {
  if (!isSha256(value)) throw invalidRequest();
  return value;
}

const keyOf = (path: string) => localFilePathKey(path, process.platform);

const isOwn = ({ owner }: Session, { rendererGenerationId }: LocalIpcContext) =>
  owner.rendererGenerationId === rendererGenerationId;

const conflict = () => new LocalError('LOCAL_REQUEST_CONFLICT');
