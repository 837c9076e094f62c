import { EXPORT_CANCELED } from '../../types/record_export';
import type { ServiceResult } from '../../types/service_result';
import { reportOutcome } from '../calls';

/** Whoever has closed the file dialog needs no message. */
export async function reportExport(call: Promise<ServiceResult<unknown>>): Promise<void> {
  const result = await call;
  if (result.ok || result.error !== EXPORT_CANCELED) await reportOutcome(Promise.resolve(result));
}
