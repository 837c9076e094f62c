import type { ServiceResult } from '../../../types/service_result';
import { answerOf } from '../../calls';

/**
 * Reads the record for a form that is about to open. Undefined if the form is open by then: what is typed
 * there would be saved in this record's place.
 */
export async function readForForm<T>(
  form: { showModel: boolean },
  call: Promise<ServiceResult<T>>,
): Promise<T | undefined> {
  const record = await answerOf(call);
  return form.showModel ? undefined : record;
}
