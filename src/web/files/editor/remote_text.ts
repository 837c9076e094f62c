import { reactive } from 'vue';
import type { MovedFile } from '../../../types/moved_file';
import { TEXT_CHANGED, TEXT_GONE } from '../../../types/remote_text';
import type { ServiceResult } from '../../../types/service_result';
import type { TextEncoding } from '../../../types/text_encoding';
import { whileServerWorks } from '../../calls';
import { t } from '../../locales';
import { showErrorToast, showSuccessToast } from '../../widgets/toasts';
import { askToReload } from './ask_to_close';
import { RemoteDocument } from './remote_document';
import { keepRemoteDraft } from './remote_draft';
import type { RemoteTexts } from './remote_texts';

const NOTHING = { text: '', encoding: 'utf-8', readOnly: false } as const;

export type RemoteText = ReturnType<typeof openRemoteText>;

interface EditedServer {
  texts: RemoteTexts;
  sessionId(): string;
  /** Called when a file on the server was written. */
  written(): unknown;
}

/** What is known of a text before it is read. */
interface Beginning {
  draftId?: string | undefined;
  /** The encoding in which the text was typed or saved. */
  encoding?: TextEncoding | undefined;
}

/**
 * Opens a text file on a server for editing. The text belongs to no session: what was typed stays when the
 * connection is lost, and is saved through the next one. A text that is opened for a draft offers to restore
 * it.
 */
export function openRemoteText(
  path: string,
  { texts, sessionId, written }: EditedServer,
  { draftId, encoding: known }: Beginning = {},
) {
  /** The encoding in which the file is read. Without one, it is detected. */
  let chosen = known;
  const document = reactive(new RemoteDocument(path));
  const draft = keepRemoteDraft(document, draftId);
  let isClosed = false;
  /** The newest read. The answers of earlier ones are ignored. */
  let reading: symbol | undefined;

  async function load(): Promise<void> {
    const read = Symbol();
    reading = read;
    document.loading = true;
    document.failed = false;
    const session = sessionId();
    const server = await texts.serverOf(session);
    // With its place known, the text follows the file when that is moved.
    if (server.ok) document.place ||= server.data;
    const result = await texts.read(session, document.path, chosen);
    if (reading !== read) return;
    const refusal = [result, server].find((answer) => !answer.ok);
    const { text, encoding, readOnly } = result.ok ? result.data : NOTHING;
    const recovery = server.ok ? await draft.find(server.data, result.ok ? text : null) : null;
    if (reading !== read) return;
    if (recovery?.encoding && !chosen) {
      chosen = recovery.encoding;
      if (chosen !== encoding) return load();
    }
    // If the file has gone but there is a draft, the draft is all that is left, and the text is shown.
    document.failed = refusal !== undefined && !recovery;
    document.failure = refusal?.ok === false ? refusal.error : '';
    if (server.ok && !document.failed) {
      document.place = server.data;
      document.take(text);
      if (!result.ok) document.loaded = [];
      document.encoding = encoding;
      document.isProtected = readOnly;
      document.recovery = readOnly ? null : recovery;
      await draft.startFrom(text);
      if (reading !== read) return;
    }
    document.loading = false;
  }

  async function catchUp(): Promise<void> {
    if (document.failed) return load();
    const isIdle = () =>
      !(document.dirty || document.loading || document.saving || document.recovery || document.conflict);
    if (!isIdle()) return;
    const read = Symbol();
    reading = read;
    const { path } = document;
    const isStillMeant = () => reading === read && path === document.path && isIdle();
    const session = sessionId();
    const server = await texts.serverOf(session);
    if (!isStillMeant()) return;
    // The session may lead to another server by now, and the path to another file.
    if (server.ok && server.data !== document.place) return load();
    const result = await texts.read(session, path, chosen);
    if (!isStillMeant()) return;
    if (!result.ok) {
      showErrorToast(result.error || t('editor.loadFailed'));
      return;
    }
    const { text, encoding, readOnly } = result.data;
    document.take(text);
    document.encoding = encoding;
    document.isProtected = readOnly;
    await draft.startFrom(text);
  }

  /** What the last save was to write. */
  let tried = '';

  /**
   * Saves the text as it is now, or as it was when the save began. With `isSure` that is done whatever the file
   * holds and whichever server the session leads to.
   */
  async function write(isSure: boolean, content = document.content): Promise<void> {
    tried = content;
    const session = sessionId();
    const { path, loaded, encoding } = document;
    const text = document.withOwnLines(content);
    const isGone = document.conflict === 'gone';
    document.saved = null;
    document.conflict = '';
    const saving = async (): Promise<ServiceResult<unknown>> => {
      const server = await texts.serverOf(session);
      if (!server.ok) return server;
      if (!isSure && server.data !== document.place) {
        document.conflict = 'otherServer';
        return { ok: false, error: t('editor.otherServer') };
      }
      const result = await (isSure && isGone
        ? texts.writeNew(session, path, text, encoding)
        : texts.write(session, path, text, encoding, isSure ? undefined : loaded));
      if (result.ok) document.place = server.data;
      return result;
    };
    const result = await whileServerWorks(saving(), () => {
      document.isOverdue = true;
    });
    document.isOverdue = false;
    document.saveFailure = result.ok ? '' : result.error || t('editor.saveFailed');
    if (result.ok) {
      document.saved = content;
      document.loaded = [text];
      void draft.startFrom(text);
      void written();
    } else if (path !== document.path) {
      // The file was renamed meanwhile. Under its new name it may hold either text.
      document.loaded = [...loaded, text];
      return isClosed ? undefined : write(isSure, content);
    } else if (result.code === TEXT_CHANGED) document.conflict = 'changed';
    else if (result.code === TEXT_GONE) document.conflict = 'gone';
    // Without an answer, the text may have been saved all the same.
    else if (!document.conflict) document.loaded = [...loaded, text];
    // The notice over the text tells of the conflict.
    if (document.conflict) return;
    // The file's folder may have gone, too. The notice stays, since it offers to save elsewhere.
    if (isGone && !result.ok) document.conflict = 'gone';
    if (session !== sessionId() || isClosed) return;
    if (result.ok) showSuccessToast(t('localWorkspace.files.editor.saved'));
    else showErrorToast(document.saveFailure);
  }

  async function save(isSure: boolean): Promise<void> {
    if (document.readOnly || document.loading || document.failed) return;
    if (document.saving) {
      document.isSavedAgain = true;
      return;
    }
    document.saving = true;
    do {
      document.isSavedAgain = false;
      await write(isSure);
    } while (document.isSavedAgain && !document.conflict && document.dirty && !isClosed);
    document.saving = false;
  }

  return {
    document,
    load,
    catchUp,
    edit(text: string): void {
      document.content = text;
      draft.keepSoon();
    },
    save: () => save(false),
    overwrite: () => save(true),
    async reload(): Promise<void> {
      if (await askToReload(document)) void load();
    },
    async readIn(encoding: TextEncoding): Promise<void> {
      if (!(await askToReload(document))) return;
      chosen = encoding;
      void load();
    },
    follow(moved: MovedFile): void {
      if (!document.follow(moved)) return;
      if (document.loading) void load();
      else if (document.conflict === 'gone') {
        // The save looked for the old name before the new one was known.
        document.conflict = '';
        document.saveFailure = '';
        // What has been typed since may be half a line, and nobody has asked to save it.
        if (document.content === tried) void save(false);
      }
    },

    /** Saves what was typed as a new file, too. True when that worked. */
    async copyTo(newPath: string): Promise<boolean> {
      if (document.saving) return false;
      document.saving = true;
      const result = await texts.writeNew(sessionId(), newPath, document.text, document.encoding);
      document.saving = false;
      if (result.ok) {
        showSuccessToast(t('localWorkspace.files.editor.saved'));
        void written();
      } else showErrorToast(result.error || t('editor.saveFailed'));
      return result.ok;
    },

    restore: draft.restore,
    giveUpRecovery: draft.giveUpRecovery,
    storeDraft: draft.keep,
    async giveUp(): Promise<boolean> {
      await draft.forget();
      return true;
    },
    async close(): Promise<void> {
      isClosed = true;
      reading = undefined;
      draft.close();
    },
  };
}
