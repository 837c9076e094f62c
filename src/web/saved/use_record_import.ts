import { reactive } from 'vue';
import type { ImportedRecord } from '../../types/imported_record';
import type { ServiceResult } from '../../types/service_result';
import { answerOf } from '../calls';
import { t } from '../locales';
import { confirmDialog } from '../widgets/confirm_dialog';
import { whileMasked } from '../widgets/loading_mask';
import type { OperationResult } from '../widgets/OperationResultDialog.vue';

/** Imports records from a file; `imported` is what an `OperationResultDialog` shows afterwards. */
export function useRecordImport() {
  const imported = reactive({ showModel: false, tit: '', results: [] as OperationResult[] });

  /** `tit` names the list of what was imported; `txt` warns of it; `read` asks for the file. */
  async function importRecords(
    { tit, txt }: { tit: string; txt: string },
    read: () => Promise<ServiceResult<ImportedRecord[]>>,
  ): Promise<void> {
    const question = { title: t('dialog.warning'), txt, okText: t('dialog.continue'), width: 350 };
    if (!(await confirmDialog(question).catch(() => false))) return;
    const records = await whileMasked(() => answerOf(read()));
    if (!records) return;
    const results = records.map(({ host, port, status, message }) => ({
      name: `${host}:${port}`,
      result: status ? 1 : 0,
      error: message,
    }));
    Object.assign(imported, { showModel: true, tit, results });
  }

  return { imported, importRecords };
}
