import type { RecordList } from '../../types/record_list';
import type { ServiceResult } from '../../types/service_result';
import { awaitKeys } from '../focus/awaited';
import { showSaved } from './saved_lists';

/**
 * The record that a form has added. Once the form has closed, it is shown in its list, where Enter opens it.
 */
export class AddedRecord {
  private id = '';

  constructor(
    private readonly kind: RecordList,
    private readonly reload: () => Promise<unknown>,
  ) {}

  note<Answer extends ServiceResult<{ id: string }>>(added: Answer): Answer {
    if (added.ok) this.id = added.data.id;
    return added;
  }

  async show(): Promise<void> {
    const { id } = this;
    if (!id) return;
    this.id = '';
    const isStillAwaited = awaitKeys();
    await this.reload();
    showSaved(this.kind, id, isStillAwaited);
  }
}

/** The id of the record that is in `now` but wasn't there `earlier`. */
export const findAdded = (earlier: { id: string }[], now: { id: string }[]): string | undefined =>
  now.find(({ id }) => earlier.every((record) => record.id !== id))?.id;
