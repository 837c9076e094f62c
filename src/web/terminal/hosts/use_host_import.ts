/*
 * Asks before an import, runs it behind the loading mask and turns the answer into rows for a
 * result dialog. The reactive state is shared with the caller, which shows the dialog from it.
 */
import { reactive } from 'vue';
import { answerOf } from '../../calls';
import { t } from '../../locales';
import { confirmDialog } from '../../widgets/confirm_dialog';
import { whileMasked } from '../../widgets/loading_mask';
import type { OperationResult } from '../../widgets/OperationResultDialog.vue';

/** Imports hosts from a file; `imported` is what an `OperationResultDialog` shows afterwards. */
export function useHostImport() {
  const imported = reactive({ showModel: false, tit: '', results: [] as OperationResult[] });

  /** `type` is one of `ImportType`. */
  async function importHosts(type: number): Promise<void> {
    const question = {
      title: t('dialog.warning'),
      txt: t('terminal.side.importTxt'),
      okText: t('dialog.continue'),
      width: 350,
    };
    // A dialog that rejects counts as a no, so nothing is imported.
    if (!(await confirmDialog(question).catch(() => false))) return;
    const hosts = await whileMasked(() => answerOf(window.terminal.importFile(type)));
    // Without an answer the earlier results stay as they are. An empty list passes and opens the
    // dialog with no rows.
    if (!hosts) return;
    imported.results = hosts.map(({ host, port, status, message }) => ({
      name: `${host}:${port}`,
      result: status ? 1 : 0,
      error: message,
    }));
    imported.tit = t('terminal.side.importList');
    imported.showModel = true;
  }

  return { imported, importHosts };
}
