import { createGlobalState } from '@vueuse/core';
import { shallowRef } from 'vue';
import type { LoginOffer } from '../../types/cloud_account';
import { useCloudAccountStore } from '../stores/cloud_account';
import { showErrorToast } from '../widgets/toasts';

/** The accounts that the browser asks this program to sign in to. The person is asked about the first one. */
export const useLoginOffers = createGlobalState(() => {
  const offers = shallowRef<LoginOffer[]>([]);
  const account = useCloudAccountStore();
  window.cloud_login_callbacks.on((event) => {
    void window.app.comeForward(account.loginPending);
    if (event.type === 'offer') {
      // Web pages can send any number of offers, so only the latest one waits.
      offers.value = [...offers.value.slice(0, 1), event.offer];
    } else {
      account.stopLoginMonitoring();
      showErrorToast(event.message);
    }
  });
  return offers;
});
