import { createGlobalState } from '@vueuse/core';
import { shallowRef } from 'vue';
import type { HostKeyNotice } from '../../types/host_key';

/** What is open about the keys of servers, oldest first. */
export const useHostKeyNotices = createGlobalState(() => {
  const notices = shallowRef<HostKeyNotice[]>([]);
  window.host_key_callbacks.on((open) => {
    notices.value = open;
  });
  // Some may be open since before the page was there.
  void window.hostKey.list().then((open) => {
    if (open.ok) notices.value = open.data;
  });
  return notices;
});
