import { computed, reactive, ref, shallowRef } from 'vue';
import type { RecordList } from '../../../types/record_list';
import type { ServiceResult } from '../../../types/service_result';
import { answerOf, reportOutcome } from '../../calls';
import { keepRead } from '../../stores/live_records';
import { askToConfirm } from '../dialogs/confirm_dialog';
import { searchFor } from './text_search';

interface ListedRecords<Entry> {
  name: RecordList;
  read(): Promise<ServiceResult<Entry[]>>;
  /** The text of a record that a search looks at. */
  textOf(entry: Entry): string;
  remove(id: string): Promise<ServiceResult<unknown>>;
  /** The question before a record is deleted. */
  question(entry: Entry): Promise<{ title: string; txt: string }> | { title: string; txt: string };
}

/**
 * A list of saved records, which is read again after every change, and the state of the dialog that adds and
 * edits them.
 */
export function useRecordList<Entry extends { id: string; name: string }>(list: ListedRecords<Entry>) {
  const records = shallowRef<Entry[]>([]);
  const query = ref('');
  const found = computed(() => {
    const holds = searchFor(query.value);
    return records.value.filter((entry) => holds(list.textOf(entry)));
  });
  const dialog = reactive({ showModel: false, record: undefined as Entry | undefined });

  const { reload, unread } = keepRead(list.name, async () => {
    const answer = await list.read();
    if (answer.ok) records.value = answer.data;
    return answer;
  });

  /** Opens the dialog for a record, or without one to add a new record. */
  function edit(record?: Entry): void {
    Object.assign(dialog, { showModel: true, record });
  }

  async function closeDialog(saved: boolean): Promise<void> {
    dialog.showModel = false;
    if (saved) await answerOf(reload());
  }

  async function remove(entry: Entry): Promise<void> {
    const question = await list.question(entry);
    const details = { okText: question.title, txt1: entry.name, width: 350, danger: true };
    if (!(await askToConfirm({ ...question, ...details }))) return;
    if (await reportOutcome(list.remove(entry.id))) await answerOf(reload());
  }

  return { records, query, found, unread, reload, dialog, edit, closeDialog, remove };
}
