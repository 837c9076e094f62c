import type { ServiceResult } from '../../../types/service_result';
import { answerOf } from '../../calls';

/**
 * Reads the record that a form is to open with. Nothing comes of it once the form is open: what is typed there would be
 * saved in that record's place.
 */
export async function readForForm<T>(
  form: { showModel: boolean },
  call: Promise<ServiceResult<T>>,
): Promise<T | undefined> {
  const record = await answerOf(call);
  return form.showModel ? undefined : record;
}
