import { createGlobalState } from '@vueuse/core';
import { shallowRef } from 'vue';
import type { TrustNotice } from '../../types/trust';

/** The open questions about the keys of servers, oldest first. */
export const useTrustNotices = createGlobalState(() => {
  const notices = shallowRef<TrustNotice[]>([]);
  window.trust_callbacks.on((open) => {
    notices.value = open;
  });
  // Some questions may be older than the page.
  void window.trust.list().then((open) => {
    if (open.ok) notices.value = open.data;
  });
  return notices;
});
