import { tryOnScopeDispose, useThrottleFn } from '@vueuse/core';
import { type Ref, readonly, ref } from 'vue';
import type { RecordList } from '../../types/record_list';
import type { ServiceResult } from '../../types/service_result';
import { readAgain } from '../read_again';

/**
 * Milliseconds between two readings. A sync changes records in many quick steps, and thousands of hosts take
 * a while to read.
 */
const RELOAD_SPACING = 250;

/**
 * Calls `act` after every change of a list, by this page or a sync. This ends with the component that called
 * it.
 */
export function onRecordsChange(list: RecordList, act: () => unknown): void {
  const actSoon = useThrottleFn(act, RELOAD_SPACING, true);
  const stop = window.records_callbacks.on((lists) => {
    if (lists.includes(list)) void actSoon();
  });
  tryOnScopeDispose(stop);
}

interface LiveRecords<T> {
  /** Reads the records now. Resolves when the page has them as they were at the call or later. */
  reload(): Promise<ServiceResult<T>>;
  /**
   * Why there are no records to show yet: empty while they are read for the first time, then the error.
   * Undefined once they have been read.
   */
  unread: Readonly<Ref<string | undefined>>;
}

/** Reads a list of saved records now, and again after every change. */
export function keepRead<T>(list: RecordList, read: () => Promise<ServiceResult<T>>): LiveRecords<T> {
  const unread = ref<string | undefined>('');
  const reload = readAgain(async () => {
    const answer = await read();
    if (answer.ok) unread.value = undefined;
    else if (unread.value !== undefined) unread.value = answer.error;
    return answer;
  });
  onRecordsChange(list, reload);
  void reload();
  return { reload, unread: readonly(unread) };
}
