import { onScopeDispose, reactive, ref, watch } from 'vue';
import { movedPath } from '../../../rules/moved_path';
import type { MovedFile } from '../../../types/moved_file';
import { TEXT_CHANGED, TEXT_GONE } from '../../../types/remote_text';
import type { ServiceResult } from '../../../types/service_result';
import { whileServerWorks } from '../../calls';
import { t } from '../../locales';
import { askToConfirm } from '../../widgets/dialogs/confirm_dialog';
import { showErrorToast, showSuccessToast } from '../../widgets/toasts';
import { askToClose } from './ask_to_close';
import { RemoteDocument } from './remote_document';
import { keepRemoteDraft, pathsOfOldDrafts, type RemoteDraft } from './remote_draft';
import { REMOTE_TEXTS } from './remote_texts';

export type RemoteEditor = ReturnType<typeof useRemoteEditor>;

/**
 * The texts of one server that are being edited; `RemoteEditorTabs` shows them. They belong to the screen and
 * not to a session: what was typed stays when the connection goes, and is saved through the next one.
 */
export function useRemoteEditor(
  type: keyof typeof REMOTE_TEXTS,
  sessionId: () => string,
  serverName: () => string,
  /** There is a new file on the server. */
  made: () => unknown = () => {},
) {
  const texts = REMOTE_TEXTS[type];
  const documents = ref<RemoteDocument[]>([]);
  const active = ref('');
  const openings = ref(0);
  const find = (path: string) => documents.value.find((document) => document.path === path);

  const drafts = new WeakMap<RemoteDocument, RemoteDraft>();
  const draftOf = (document: RemoteDocument) => drafts.get(document) as RemoteDraft;

  /** Every read that began before is void. */
  const reads = new WeakMap<RemoteDocument, symbol>();

  async function load(document: RemoteDocument): Promise<void> {
    const read = Symbol();
    reads.set(document, read);
    document.loading = true;
    document.failed = false;
    const session = sessionId();
    const server = await texts.serverOf(session);
    // From now on it follows its file.
    if (server.ok) document.server ||= server.data;
    const result = await texts.read(session, document.path);
    if (reads.get(document) !== read) return;
    const refusal = [result, server].find((answer) => !answer.ok);
    const { text, readOnly } = result.ok ? result.data : { text: '', readOnly: false };
    const findDraft = () => draftOf(document).find(server.ok ? server.data : '', result.ok ? text : null);
    const recovery = server.ok && !readOnly ? await findDraft() : null;
    if (reads.get(document) !== read) return;
    // Of a file that has gone, what was typed is all there is.
    document.failed = refusal !== undefined && !recovery;
    document.failure = refusal?.ok === false ? refusal.error : '';
    if (server.ok && !document.failed) {
      document.server = server.data;
      document.take(text);
      if (!result.ok) document.loaded = [];
      document.isProtected = readOnly;
      document.recovery = recovery;
      await draftOf(document).startFrom(text);
      if (reads.get(document) !== read) return;
    }
    document.loading = false;
  }

  /** Files whose texts were never saved before the program ended, until they are opened. */
  const left = ref<string[]>([]);

  let search = Symbol();

  async function findLeft(): Promise<void> {
    const own = Symbol();
    search = own;
    const server = await texts.serverOf(sessionId());
    // The session has ended. The next one asks anew.
    if (!server.ok) return;
    const paths = await pathsOfOldDrafts(server.data);
    if (search === own) left.value = paths.filter((path) => !find(path));
  }

  function follow({ place, from, to }: MovedFile): void {
    const shown = find(active.value);
    for (const document of documents.value) {
      const path = document.server === place ? movedPath(document.path, from, to) : document.path;
      if (path === document.path) continue;
      document.path = path;
      if (document.loading) void load(document);
    }
    if (shown) active.value = shown.path;
    if (sessionId()) void findLeft();
  }
  onScopeDispose(window.moved_files_callbacks.on(follow));

  watch(sessionId, (id) => {
    if (!id) return;
    void findLeft();
    // What was typed stands for itself; everything else may have changed meanwhile.
    for (const document of documents.value) if (!document.dirty) void load(document);
  });

  /** Shows a text, which is read unless it is open already. */
  function open(path: string): void {
    active.value = path;
    openings.value += 1;
    left.value = left.value.filter((one) => one !== path);
    if (find(path)) return;
    const document = reactive(new RemoteDocument(path));
    drafts.set(document, keepRemoteDraft(document));
    documents.value.push(document);
    void load(document);
  }

  /** `isSure` when the person wants it there, whatever the file holds and wherever it is. */
  async function write(document: RemoteDocument, isSure: boolean): Promise<void> {
    const session = sessionId();
    const { content, path, loaded, text } = document;
    const isGone = document.conflict === 'gone';
    document.saved = null;
    document.conflict = '';
    const saving = async (): Promise<ServiceResult<unknown>> => {
      const server = await texts.serverOf(session);
      if (!server.ok) return server;
      if (!isSure && server.data !== document.server) {
        document.conflict = 'otherServer';
        return { ok: false, error: t('editor.otherServer') };
      }
      const result = await (isSure && isGone
        ? texts.writeNew(session, path, text)
        : texts.write(session, path, text, isSure ? undefined : loaded));
      if (result.ok) document.server = server.data;
      return result;
    };
    const result = await whileServerWorks(saving(), () => {
      document.isOverdue = true;
    });
    document.isOverdue = false;
    if (result.ok) {
      document.saved = content;
      document.loaded = [text];
      void draftOf(document).startFrom(text);
    } else if (result.code === TEXT_CHANGED) document.conflict = 'changed';
    else if (result.code === TEXT_GONE) document.conflict = 'gone';
    // Whoever got no answer may have saved it all the same.
    else if (!document.conflict) document.loaded = [...loaded, text];
    // The notice over the text tells of it.
    if (document.conflict) return;
    // Its folder may have gone, too: the other way out stays.
    if (isGone && !result.ok) document.conflict = 'gone';
    if (session !== sessionId() || find(path) !== document) return;
    if (result.ok) showSuccessToast(t('localWorkspace.files.editor.saved'));
    else showErrorToast(result.error || t('editor.saveFailed'));
  }

  /** What is typed meanwhile is for the next time. */
  async function save(path: string, isSure = false): Promise<void> {
    const document = find(path);
    if (!document || document.readOnly || document.loading || document.failed) return;
    if (document.saving) {
      document.isSavedAgain = true;
      return;
    }
    document.saving = true;
    do {
      document.isSavedAgain = false;
      await write(document, isSure);
    } while (document.isSavedAgain && !document.conflict && document.dirty && find(path) === document);
    document.saving = false;
  }

  /** Keeps what was typed in a new file, and shows what the old one holds. */
  async function saveAs(path: string, newPath: string): Promise<void> {
    const document = find(path);
    if (!document || document.saving) return;
    document.saving = true;
    const { content } = document;
    const result = await texts.writeNew(sessionId(), newPath, document.text);
    document.saving = false;
    if (!result.ok) return showErrorToast(result.error || t('editor.saveFailed'));
    showSuccessToast(t('localWorkspace.files.editor.saved'));
    void made();
    // What was typed meanwhile is in no file yet.
    if (document.content === content) {
      if (document.conflict === 'gone') remove([document]);
      else void load(document);
    }
    open(newPath);
  }

  /** Many servers have a file of the same path, and the one that is asked about may not be on screen. */
  const mayClose = (closing: RemoteDocument[]) =>
    askToClose(
      closing.map(({ path, dirty, saving, isOverdue }) => {
        return { path: `${serverName()}: ${path}`, dirty, busy: saving && !isOverdue };
      }),
    );

  function remove(closing: RemoteDocument[]): void {
    documents.value = documents.value.filter((document) => !closing.includes(document));
    for (const document of closing) {
      reads.delete(document);
      void draftOf(document).close();
    }
    if (!find(active.value)) active.value = documents.value.at(-1)?.path ?? '';
  }

  async function close(paths: string[]): Promise<void> {
    const closing = documents.value.filter(({ path }) => paths.includes(path));
    if (await mayClose(closing)) remove(closing);
  }

  return reactive({
    documents,
    /** The path of the shown one. */
    active,
    /** Rises with every `open`, also of a text that is shown already. */
    openings,
    left,
    openLeft(): void {
      for (const path of left.value) open(path);
    },
    open,
    async reload(path: string): Promise<void> {
      const document = find(path);
      if (!document) return;
      const question = {
        txt: t('localWorkspace.files.editor.reloadConfirm', { path }),
        okText: t('localWorkspace.files.editor.discard'),
        cancelText: t('global.cancel'),
      };
      if (document.dirty && !(await askToConfirm(question))) return;
      void load(document);
    },
    edit(path: string, text: string): void {
      const document = find(path);
      if (!document) return;
      document.content = text;
      draftOf(document).keepSoon();
    },
    restore(path: string): void {
      const document = find(path);
      if (document) draftOf(document).restore();
    },
    async giveUpRecovery(path: string): Promise<void> {
      const document = find(path);
      if (!document) return;
      await draftOf(document).giveUpRecovery();
      const isNothingLeft = document.loaded.length === 0 && !document.recovery;
      if (isNothingLeft) remove([document]);
    },
    /** Where there was no room for what was typed. */
    async keep(path: string): Promise<void> {
      const document = find(path);
      if (document) await draftOf(document).keep();
    },
    save: (path: string) => save(path),
    overwrite: (path: string) => save(path, true),
    saveAs,
    close,

    // The screen's open part hands these on.
    hasUnsaved: () => documents.value.some(({ dirty, saving }) => dirty || saving),
    async prepareClose(): Promise<boolean> {
      if (!(await mayClose(documents.value))) return false;
      for (const document of documents.value) document.isLeaving = true;
      return true;
    },
    async finishClose(committed: boolean): Promise<boolean> {
      if (committed) remove(documents.value);
      for (const document of documents.value) document.isLeaving = false;
      return true;
    },
  });
}
