import { NOTHING_CHOSEN, type ServiceFailure, type ServiceResult } from '../types/service_result';
import { whenReady } from './focus/awaited';
import { t } from './locales';
import type { OperationResult } from './widgets/dialogs/OperationResultDialog.vue';
import { showErrorToast, showSuccessToast } from './widgets/toasts';

/** Tells the person why a call has failed, by the given text where it has a better one. */
export function showFailure({ code, error }: ServiceFailure, text = error): void {
  // Whoever has closed a dialog without a choice knows it.
  if (code !== NOTHING_CHOSEN) showErrorToast(text);
}

/** What a service answers. A failure is shown to the person and gives undefined. */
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

/** Tells the person how a change went; true when it was made. */
export async function reportOutcome(
  call: Promise<ServiceResult<unknown>>,
  success = t('global.suMessage'),
): Promise<boolean> {
  const result = await whenReady(call);
  if (result.ok) showSuccessToast(success);
  else showFailure(result);
  return result.ok;
}

/** In milliseconds. Who waits for a server is told when it takes longer than that. */
const LONG_WORK = 5000;

/** For work on a server, which may take any time, or never end. `onLate` is called when the person is told so. */
export async function whileServerWorks<T>(work: Promise<T>, onLate = () => {}): Promise<T> {
  const timer = setTimeout(() => {
    showErrorToast(t('global.serverStillWorks'));
    onLate();
  }, LONG_WORK);
  return work.finally(() => clearTimeout(timer));
}

/** A far server's answers take their time, so that many calls go to it together. */
export const CALLS_TO_SERVER = 8;

/** Does the same to many things, one after the other or several at once, and says what became of each. */
export async function callEach<T>(
  items: readonly T[],
  nameOf: (item: T) => string,
  call: (item: T) => Promise<ServiceResult<unknown>>,
  atOnce = 1,
): Promise<OperationResult[]> {
  const results: OperationResult[] = [];
  // All of them take the next one from the same list.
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
