import { NOTHING_CHOSEN, type ServiceFailure, type ServiceResult } from '../types/service_result';
import { whenReady } from './focus/awaited';
import { t } from './locales';
import type { OperationResult } from './widgets/dialogs/OperationResultDialog.vue';
import { showErrorToast, showSuccessToast } from './widgets/toasts';

/** Tells the person why a call has failed. `text` replaces the error's own message. */
export function showFailure({ code, error }: ServiceFailure, text = error): void {
  // The person has closed a dialog without choosing anything, and knows that.
  if (code !== NOTHING_CHOSEN) showErrorToast(text);
}

/** The data that a service answers with. A failure is shown to the person, and gives undefined. */
export async function answerOf<T>(call: Promise<ServiceResult<T>>): Promise<T | undefined> {
  const result = await whenReady(call);
  if (result.ok) return result.data;
  showFailure(result);
  return undefined;
}

/** Opens an address in the system's program for it. */
export async function openOutside(address: string): Promise<void> {
  await answerOf(window.utils.openUrl(address));
}

/** Tells the person whether a change was made. True if it was. */
export async function reportOutcome(
  call: Promise<ServiceResult<unknown>>,
  success = t('global.suMessage'),
): Promise<boolean> {
  const result = await whenReady(call);
  if (result.ok) showSuccessToast(success);
  else showFailure(result);
  return result.ok;
}

/** Milliseconds after which the person is told that a server is still working. */
const LONG_WORK = 5000;

/**
 * Waits for work on a server, which may take any time or never end. If it takes long, the person is told, and
 * `onLate` is called.
 */
export async function whileServerWorks<T>(work: Promise<T>, onLate = () => {}): Promise<T> {
  const timer = setTimeout(() => {
    showErrorToast(t('global.serverStillWorks'));
    onLate();
  }, LONG_WORK);
  return work.finally(() => clearTimeout(timer));
}

/** How many calls go to a server at once, since a distant one takes a while to answer each. */
export const CALLS_TO_SERVER = 8;

/** Makes the same call for many items, one after the other or several at once. Gives the result for each. */
export async function callEach<T>(
  items: readonly T[],
  nameOf: (item: T) => string,
  call: (item: T) => Promise<ServiceResult<unknown>>,
  atOnce = 1,
): Promise<OperationResult[]> {
  const results: OperationResult[] = [];
  // All workers take their next item from this list.
  const left = items.entries();
  const work = async () => {
    for (const [at, item] of left) {
      const answer = await call(item);
      results[at] = { name: nameOf(item), result: answer.ok ? 1 : 0, error: answer.ok ? '' : answer.error };
    }
  };
  await whenReady(Promise.all(Array.from({ length: atOnce }, work)));
  return results;
}
