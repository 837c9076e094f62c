import { reactive, shallowReactive } from 'vue';
import type { LocalTextDocument } from '../../../types/local_file_editing';
import type { MovedFile } from '../../../types/moved_file';
import { NO_ANSWER, type ServiceResult } from '../../../types/service_result';
import type { TextEncoding } from '../../../types/text_encoding';
import { codeOf } from '../../failure';
import { askToReload } from '../../files/editor/ask_to_close';
import { DRAFT_AFTER, TRY_AGAIN_AFTER } from '../../files/editor/draft_delays';
import { EditorDocument } from '../../files/editor/editor_document';
import { DRAFTS_FULL } from '../../files/editor/old_drafts';
import { codeText } from '../../locales/code_text';
import { THIS_MACHINE } from '../../open_parts';
import { showErrorToast } from '../../widgets/toasts';

class LocalDocument extends EditorDocument {
  /** The text as it was last read or saved. */
  baseline = '';
  /**
   * The session in which the main process reads and writes the file. Missing until the first reading has
   * worked.
   */
  session: Omit<LocalTextDocument, 'text'> | undefined = undefined;
  /** The id of the reading that is under way, or empty. */
  reading = '';
  /** Whether something is being done with the file. */
  isBusy = false;
  /** Whether the text is being saved. It can be typed on meanwhile. */
  saving = false;
  /** The error code of the last call, or empty. */
  error = '';
  /** The error code if the draft could not be stored, or empty. */
  draftError = '';

  constructor(path: string) {
    super(path, THIS_MACHINE);
  }

  get dirty(): boolean {
    return this.content !== this.baseline;
  }

  get loading(): boolean {
    return this.reading !== '';
  }

  get failed(): boolean {
    return !this.session && this.error !== '';
  }

  get saveFailure(): string {
    return this.error && codeText('localWorkspace.files.errors', this.error);
  }

  /** Whether nothing else is being done with the text. */
  get isFree(): boolean {
    return !this.loading && !this.isBusy && !this.isLeaving;
  }

  /** Whether the file may hold another text than the one that the person sees. */
  get isUnsettled(): boolean {
    return this.dirty || this.isBusy || Boolean(this.session?.recovery);
  }

  /** While there is a draft that the person hasn't decided on, typing would replace it. */
  get readOnly(): boolean {
    const isHeld = !this.isFree && !this.saving;
    return isHeld || !this.session || this.session.readOnly || this.session.recovery !== null;
  }
}

/** The open texts in all editors of the page. */
const openDocuments = shallowReactive(new Set<LocalDocument>());

/** Whether an open text writes this draft or offers to restore it. */
export const isDraftOpen = (draftId: string) =>
  [...openDocuments].some(({ session }) => [session?.draftId, session?.recovery?.draftId].includes(draftId));

/** The files, in any editor, that may hold another text than the one that the person sees. */
export const unsettledTexts = (): string[] =>
  [...openDocuments].filter(({ isUnsettled }) => isUnsettled).map(({ path }) => path);

/** Closes something in the main process. The person only hears of it if that fails. */
async function release(call: Promise<ServiceResult<unknown>>): Promise<void> {
  const answer = await call;
  if (!answer.ok)
    showErrorToast(codeText('localWorkspace.files.errors', codeOf(answer, 'LOCAL_INTERNAL_ERROR')));
}

const withPlainLines = (text: string) => text.replaceAll(/\r\n?/g, '\n');

export type LocalText = ReturnType<typeof openLocalText>;

/**
 * Opens a text file of this machine for editing. What is typed is stored as a draft until it is saved, and
 * offered again if the program ended before that.
 */
export function openLocalText(path: string, saved: () => unknown) {
  const document = reactive(new LocalDocument(path));
  openDocuments.add(document);
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** The text in the stored draft. */
  let stored: string | undefined;
  let last: Promise<unknown> = Promise.resolve();

  /** Makes changes one after the other, since the main process takes only one at a time. */
  function inTurn<T>(change: () => Promise<T>): Promise<T> {
    const turn = last.then(change);
    last = turn;
    return turn;
  }

  /** Resolves when nothing is being done with the file any more. */
  let busy: Promise<unknown> = Promise.resolve();
  async function whileBusy<T>(work: () => Promise<T>): Promise<T> {
    document.isBusy = true;
    const working = work().finally(() => {
      document.isBusy = false;
    });
    busy = working.catch(() => undefined);
    return working;
  }

  /** The encoding that the person has chosen for reading the file. */
  let chosen: TextEncoding | undefined;

  async function read(encoding = chosen): Promise<void> {
    const requestId = crypto.randomUUID();
    document.reading = requestId;
    document.error = '';
    const answer = await window.localFile.readText({
      path: document.path,
      requestId,
      ...(encoding && { encoding }),
    });
    if (document.reading !== requestId) {
      if (answer.ok) void release(window.localFile.closeText(answer.data.documentId));
      return;
    }
    document.reading = '';
    if (!answer.ok) {
      document.error = codeOf(answer, NO_ANSWER);
      return;
    }
    chosen = encoding;
    take(answer.data);
  }

  function take({ text, ...session }: LocalTextDocument): void {
    const before = document.session;
    document.session = session;
    document.content = document.baseline = withPlainLines(text);
    document.error = document.draftError = '';
    if (before) void release(window.localFile.closeText(before.documentId));
  }

  async function catchUp(): Promise<void> {
    if (document.failed) return read();
    const { path, session } = document;
    const isIdle = () => document.session === session && document.isFree && !document.isUnsettled;
    if (!session || !isIdle()) return;
    const requestId = crypto.randomUUID();
    const answer = await window.localFile.readText({ path, requestId, ...(chosen && { encoding: chosen }) });
    if (!answer.ok) {
      const code = codeOf(answer, NO_ANSWER);
      // With as many texts open as there may be, none can be read once more.
      if (isIdle() && code !== DRAFTS_FULL) document.error = code;
      return;
    }
    const { documentId, version, readOnly } = answer.data;
    const isNew = version !== session.version || readOnly !== session.readOnly;
    // Something may have been typed and taken back, and is still in a draft.
    if (isNew && isIdle() && (await discardDrafts()) && isIdle()) take(answer.data);
    else void release(window.localFile.closeText(documentId));
  }

  /** Stores what was typed as a draft. False when that failed. */
  function storeDraft(): Promise<boolean> {
    clearTimeout(timer);
    return inTurn(async () => {
      const { session, content } = document;
      if (!session || session.recovery || !document.dirty || content === stored) return true;
      session.revision += 1;
      const { documentId, version, revision } = session;
      const draft = { documentId, version, text: content, revision };
      const answer = await window.localFile.saveDraft(draft);
      if (answer.ok) stored = content;
      document.draftError = answer.ok ? '' : codeOf(answer, 'LOCAL_DRAFT_WRITE_FAILED');
      // What was typed meanwhile is stored by its own call.
      if (!answer.ok && content === document.content) timer = setTimeout(storeDraft, TRY_AGAIN_AFTER);
      return answer.ok;
    });
  }

  async function discard(draftId: string): Promise<boolean> {
    const answer = await window.localFile.discardDraft(draftId);
    if (!answer.ok) document.error = codeOf(answer, 'LOCAL_DRAFT_WRITE_FAILED');
    return answer.ok;
  }

  function discardDrafts(): Promise<boolean> {
    clearTimeout(timer);
    return inTurn(async () => {
      const { session } = document;
      if (!session) return true;
      if (!(await discard(session.draftId))) return false;
      stored = undefined;
      if (session.recovery && !(await discard(session.recovery.draftId))) return false;
      session.recovery = null;
      return true;
    });
  }

  /** Saves the text. False when that failed, or when the person has chosen no name for a new file. */
  function write(isNew: boolean): Promise<boolean> {
    return inTurn(async () => {
      const { session, content } = document;
      if (!session) return false;
      session.revision += 1;
      const { documentId, version, revision } = session;
      const request = { documentId, requestId: crypto.randomUUID(), version, text: content, revision };
      const { saveText, saveTextAs } = window.localFile;
      const answer = await (isNew ? saveTextAs : saveText)(request);
      if (!answer.ok) document.error = codeOf(answer, 'LOCAL_INTERNAL_ERROR');
      if (!answer.ok || !answer.data) return false;
      const { size: _, modifiedAt: __, ...saved } = answer.data;
      Object.assign(session, saved);
      document.path = saved.path;
      document.baseline = content;
      document.error = document.draftError = '';
      stored = undefined;
      return true;
    });
  }

  return {
    document,
    read,
    catchUp,
    storeDraft,

    edit(text: string): void {
      if (document.readOnly || text === document.content) return;
      document.content = text;
      clearTimeout(timer);
      if (document.dirty) timer = setTimeout(storeDraft, DRAFT_AFTER);
    },

    /**
     * Saves the text in its file, or in a new one that the person names. It first waits for whatever is being
     * done with the file.
     */
    async save(isNew = false): Promise<void> {
      await busy;
      const { session } = document;
      if (!document.isFree || !session || session.recovery || (session.readOnly && !isNew)) return;
      clearTimeout(timer);
      document.saving = true;
      const isWritten = await whileBusy(() => write(isNew)).finally(() => {
        document.saving = false;
      });
      if (isWritten) saved();
    },

    follow(moved: MovedFile): void {
      const separator = window.utils.getPlatform() === 'win32' ? '\\' : '/';
      if (document.follow(moved, separator) && document.loading) void read();
    },

    /** Puts the draft from before the program ended into the text. */
    async restore(): Promise<void> {
      const { session } = document;
      const recovery = session?.recovery;
      if (!recovery || !document.isFree || session.readOnly) return;
      await whileBusy(async () => {
        session.recovery = null;
        chosen = session.encoding;
        document.content = withPlainLines(recovery.text);
        // The file may have changed since the draft. With the draft's version, saving notices that.
        if (document.dirty) session.version = recovery.baseVersion;
        const isStored = await storeDraft();
        // If there is no room for more drafts, the old one goes first: the editor has its text.
        if (isStored || document.draftError === 'LOCAL_RESOURCE_LIMIT') await discard(recovery.draftId);
        if (!isStored) await storeDraft();
      });
    },

    /** Opens the file in another program, or shows it in its folder. */
    async show(how: 'revealInFolder' | 'openWithSystem'): Promise<void> {
      if (!document.isFree) return;
      const answer = await whileBusy(() => window.localFile[how](document.path));
      if (!answer.ok) document.error = codeOf(answer, 'LOCAL_SYSTEM_OPEN_FAILED');
    },

    /** Deletes the draft, so that the file's own text can be edited. */
    async giveUpRecovery(): Promise<void> {
      if (document.isFree) await whileBusy(discardDrafts);
    },

    /** Reads the file again, in another encoding if one is given. */
    async reload(encoding?: TextEncoding): Promise<void> {
      if (!document.isFree) return;
      const isGivenUp = await whileBusy(async () => (await askToReload(document)) && discardDrafts());
      if (isGivenUp) await read(encoding);
    },

    /** Deletes the draft. A draft that the person hasn't decided on stays for the next time. */
    giveUp: async (): Promise<boolean> => Boolean(document.session?.recovery) || discardDrafts(),

    async close(): Promise<void> {
      clearTimeout(timer);
      const { reading, session } = document;
      document.reading = '';
      if (reading) void release(window.localFile.cancelReadText(reading));
      await last;
      clearTimeout(timer);
      openDocuments.delete(document);
      if (session) void release(window.localFile.closeText(session.documentId));
    },
  };
}
