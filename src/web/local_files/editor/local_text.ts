import { reactive, shallowReactive } from 'vue';
import type { LocalTextDocument } from '../../../types/local_file_editing';
import type { MovedFile } from '../../../types/moved_file';
import { NO_ANSWER, type ServiceResult } from '../../../types/service_result';
import type { TextEncoding } from '../../../types/text_encoding';
import { codeOf } from '../../failure';
import { askToReload } from '../../files/editor/ask_to_close';
import { DRAFT_AFTER, TRY_AGAIN_AFTER } from '../../files/editor/draft_delays';
import { EditorDocument } from '../../files/editor/editor_document';
import { codeText } from '../../locales/code_text';
import { THIS_MACHINE } from '../../open_parts';
import { showErrorToast } from '../../widgets/toasts';

class LocalDocument extends EditorDocument {
  /** As it was last read or saved. */
  baseline = '';
  /** With the service that reads and writes the file; there is none before the first read has worked. */
  session: Omit<LocalTextDocument, 'text'> | undefined = undefined;
  /** The id of the read under way. */
  reading = '';
  /** Something is being done with the file. */
  isBusy = false;
  /** Its text is on the way into the file, and can be typed on. */
  saving = false;
  /** The code of what went wrong last. */
  error = '';
  /** The code of why what was typed could not be stored. */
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

  /** Nothing else is going on with it. */
  get isFree(): boolean {
    return !this.loading && !this.isBusy && !this.isLeaving;
  }

  /** The file may not hold what the person takes for its text. */
  get isUnsettled(): boolean {
    return this.dirty || this.isBusy || Boolean(this.session?.recovery);
  }

  /** A stored text that nobody has decided on would be lost to what is typed. */
  get readOnly(): boolean {
    const isHeld = !this.isFree && !this.saving;
    return isHeld || !this.session || this.session.readOnly || this.session.recovery !== null;
  }
}

/** Of every editor of the page. */
const openDocuments = shallowReactive(new Set<LocalDocument>());

/** An open text writes the draft, or offers it. */
export const isDraftOpen = (draftId: string) =>
  [...openDocuments].some(({ session }) => [session?.draftId, session?.recovery?.draftId].includes(draftId));

/** The files that may not hold what the person takes for their text, in whichever editor that is. */
export const unsettledTexts = (): string[] =>
  [...openDocuments].filter(({ isUnsettled }) => isUnsettled).map(({ path }) => path);

/** The person only needs to know when something could not be let go of. */
async function release(call: Promise<ServiceResult<unknown>>): Promise<void> {
  const answer = await call;
  if (!answer.ok)
    showErrorToast(codeText('localWorkspace.files.errors', codeOf(answer, 'LOCAL_INTERNAL_ERROR')));
}

const withPlainLines = (text: string) => text.replaceAll(/\r\n?/g, '\n');

export type LocalText = ReturnType<typeof openLocalText>;

/**
 * A text file of this machine that is being edited. What is typed is stored beside the file until it is saved,
 * and offered again when the program has ended before that.
 */
export function openLocalText(path: string, saved: () => unknown) {
  const document = reactive(new LocalDocument(path));
  openDocuments.add(document);
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** What the stored draft holds. */
  let stored: string | undefined;
  let last: Promise<unknown> = Promise.resolve();

  /** The service takes one change of a session at a time. */
  function inTurn<T>(change: () => Promise<T>): Promise<T> {
    const turn = last.then(change);
    last = turn;
    return turn;
  }

  /** Done once nothing is being done with the file. */
  let busy: Promise<unknown> = Promise.resolve();
  async function whileBusy<T>(work: () => Promise<T>): Promise<T> {
    document.isBusy = true;
    const working = work().finally(() => {
      document.isBusy = false;
    });
    busy = working.catch(() => undefined);
    return working;
  }

  /** The encoding that the person has read the file in. */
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
    const before = document.session;
    const { text, ...session } = answer.data;
    document.session = session;
    document.content = document.baseline = withPlainLines(text);
    document.draftError = '';
    if (before) void release(window.localFile.closeText(before.documentId));
  }

  /** False when what was typed could not be stored. */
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
      // Whatever was typed meanwhile has its own turn.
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

  /** True when the file holds the text; the person may have chosen no name for a new one. */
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
    storeDraft,

    edit(text: string): void {
      if (document.readOnly || text === document.content) return;
      document.content = text;
      clearTimeout(timer);
      if (document.dirty) timer = setTimeout(storeDraft, DRAFT_AFTER);
    },

    /** Into its file, or into a new one that the person names; after whatever is being done with it. */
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

    /** Takes over what was typed before the program ended. */
    async restore(): Promise<void> {
      const { session } = document;
      const recovery = session?.recovery;
      if (!recovery || !document.isFree || session.readOnly) return;
      await whileBusy(async () => {
        session.recovery = null;
        chosen = session.encoding;
        document.content = withPlainLines(recovery.text);
        // The file may have changed since then, which a save has to notice.
        if (document.dirty) session.version = recovery.baseVersion;
        const isStored = await storeDraft();
        // Where there is no more room, the old draft makes some: the editor has its text.
        if (isStored || document.draftError === 'LOCAL_RESOURCE_LIMIT') await discard(recovery.draftId);
        if (!isStored) await storeDraft();
      });
    },

    /** Hands the file itself to another program. */
    async show(how: 'revealInFolder' | 'openWithSystem'): Promise<void> {
      if (!document.isFree) return;
      const answer = await whileBusy(() => window.localFile[how](document.path));
      if (!answer.ok) document.error = codeOf(answer, 'LOCAL_SYSTEM_OPEN_FAILED');
    },

    /** The file's own text is edited instead. */
    async giveUpRecovery(): Promise<void> {
      if (document.isFree) await whileBusy(discardDrafts);
    },

    /** As it is in the file now, in another encoding if the person wants that. */
    async reload(encoding?: TextEncoding): Promise<void> {
      if (!document.isFree) return;
      const isGivenUp = await whileBusy(async () => (await askToReload(document)) && discardDrafts());
      if (isGivenUp) await read(encoding);
    },

    /** A stored text that nobody has decided on stays for the next time. */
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
