import type { ServiceResult } from '../types/service_result';
import { failedResult } from './failure';
import { t } from './locales';
import { showErrorToast, showSuccessToast } from './widgets/toasts';

/** What a service answers. A failure is shown to the person and gives undefined. */
export async function answerOf<T>(call: Promise<ServiceResult<T>>): Promise<T | undefined> {
  const result = await call.catch(failedResult);
  if (result.ok) return result.data;
  showErrorToast(result.error);
  return undefined;
}

/** Tells the person how a change went; true when it was made. */
export async function reportOutcome(
  call: Promise<ServiceResult<unknown>>,
  success = t('global.suMessage'),
): Promise<boolean> {
  const result = await call.catch(failedResult);
  if (result.ok) showSuccessToast(success);
  else showErrorToast(result.error);
  return result.ok;
}
