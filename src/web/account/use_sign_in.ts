import { computed, ref } from 'vue';
import { reportOutcome } from '../calls';
import { errorText } from '../failure';
import { giveFocusBack } from '../focus/places';
import { t } from '../locales';
import { useCloudAccountStore } from '../stores/cloud_account';
import { askToConfirm } from '../widgets/dialogs/confirm_dialog';
import { showErrorToast } from '../widgets/toasts';

/** Signing in and out, for every place that shows the account. */
export function useSignIn() {
  const account = useCloudAccountStore();
  const busy = ref(false);
  const name = computed(() => account.nickname || t('setting.account.user'));

  async function login(): Promise<void> {
    if (busy.value) return;
    busy.value = true;
    try {
      await account.login();
    } catch (error) {
      showErrorToast(errorText(error));
    } finally {
      finish();
    }
  }

  async function logout(): Promise<void> {
    if (busy.value) return;
    const confirmed = await askToConfirm({
      title: t('setting.account.logout'),
      txt: t('setting.account.logoutConfirm'),
      okText: t('setting.account.logout'),
      txt1: name.value,
      width: 350,
    });
    if (!confirmed) return;
    busy.value = true;
    await reportOutcome(account.logout());
    finish();
  }

  /** The button was disabled while it was busy and has lost the focus, or it may be gone by now. */
  function finish(): void {
    busy.value = false;
    void giveFocusBack();
  }

  return { name, busy, login, logout };
}
