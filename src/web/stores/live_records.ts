import { tryOnScopeDispose, useThrottleFn } from '@vueuse/core';
import type { RecordList } from '../../types/record_list';
import { readAgain } from '../read_again';

/** In milliseconds. A sync changes records in many quick steps, and thousands of hosts take a while to read. */
const RELOAD_SPACING = 250;

/** Acts after every change, whoever makes it: this page, or a sync. It ends with the component that asks for it. */
export function onRecordsChange(list: RecordList, act: () => unknown): void {
  const actSoon = useThrottleFn(act, RELOAD_SPACING, true);
  const stop = window.records_callbacks.on((lists) => {
    if (lists.includes(list)) void actSoon();
  });
  tryOnScopeDispose(stop);
}

/**
 * Reads a list of saved records now, and again after every change. What it gives back reads them at once, and
 * answers when everything knows them as they are at the call.
 */
export function keepRead<Answer>(list: RecordList, read: () => Promise<Answer>): () => Promise<Answer> {
  const reload = readAgain(read);
  onRecordsChange(list, reload);
  void reload();
  return reload;
}
