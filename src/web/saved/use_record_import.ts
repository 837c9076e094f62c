import { reactive } from 'vue';
import { hostAndPort } from '../../rules/typed_address';
import type { ImportedRecord } from '../../types/imported_record';
import type { ServiceResult } from '../../types/service_result';
import { answerOf } from '../calls';
import { t } from '../locales';
import { askToConfirm } from '../widgets/dialogs/confirm_dialog';
import type { OperationResult } from '../widgets/dialogs/OperationResultDialog.vue';

/** Imports records from a file. `imported` has the results for an `OperationResultDialog`. */
export function useRecordImport() {
  const imported = reactive({ showModel: false, tit: '', results: [] as OperationResult[] });

  /**
   * `tit` is the title of the results. `txt`, if given, is a warning before something gets replaced. `read`
   * asks for the file and imports it.
   */
  async function importRecords<Imported extends { status: boolean; message: string; isReplaced?: boolean }>(
    { tit = '', txt }: { tit?: string; txt?: string },
    read: () => Promise<ServiceResult<Imported[]>>,
    nameOf: (record: Imported) => string,
  ): Promise<void> {
    if (txt) {
      const question = { title: t('dialog.warning'), txt, okText: t('word.goOn'), width: 350 };
      if (!(await askToConfirm(question))) return;
    }
    const records = await answerOf(read());
    if (!records) return;
    const results = records.map((record) => ({
      name: nameOf(record),
      result: record.isReplaced ? -1 : record.status ? 1 : 0,
      error: record.message,
    }));
    Object.assign(imported, { showModel: true, tit, results });
  }

  return { imported, importRecords };
}

export const importedAddress = ({ name, host, port }: ImportedRecord) =>
  name && name !== host ? `${name}${host && ` (${hostAndPort(host, port)})`}` : hostAndPort(host, port);
