import { createGlobalState } from '@vueuse/core';
import { shallowRef } from 'vue';
import type { LoginOffer } from '../../types/cloud_account';
import { useCloudAccountStore } from '../stores/cloud_account';
import { showErrorToast } from '../widgets/toasts';

/** The accounts that the browser wants this program signed in to; the person is asked about the first. */
export const useLoginOffers = createGlobalState(() => {
  const offers = shallowRef<LoginOffer[]>([]);
  const account = useCloudAccountStore();
  window.cloud_login_callbacks.on((event) => {
    void window.app.comeForward(account.loginPending);
    if (event.type === 'offer') {
      // Web pages can send any number: only the latest one waits.
      offers.value = [...offers.value.slice(0, 1), event.offer];
    } else {
      account.stopLoginMonitoring();
      showErrorToast(event.message);
    }
  });
  return offers;
});
