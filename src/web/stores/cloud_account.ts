import { defineStore } from 'pinia';
import { ref } from 'vue';
import type { CloudSubscription, CloudUser } from '../../types/cloud_account';
import type { ServiceFailure, ServiceResult } from '../../types/service_result';
import { userSiteUrl } from '../sites';
import { useNewestAnswer } from '../use_newest_answer';
import { maskAccountName } from './account/account_name';
import { watchAttention } from './account/attention';
import { LoginPoll } from './account/login_poll';

const SIGN_IN_PAGE = '/login/authorize?pageType=kv-term';
/**
 * Milliseconds between two refreshes, so that switching between windows doesn't cause a request each time.
 */
const RETURN_REFRESH_SPACING = 1000;

interface RefreshOptions {
  /** Asks again even while another refresh is under way. */
  force?: boolean;
  /** Whether to read the subscriptions. By default they are read only when they may have changed. */
  refreshSubscription?: boolean;
}

/** The cloud account as the page knows it. */
export const useCloudAccountStore = defineStore('cloudAccount', () => {
  const loginState = ref(false);
  const loginPending = ref(false);
  const accountStateResolved = ref(false);
  const nickname = ref('');
  const avatar = ref('');
  const subscriptionList = ref<CloudSubscription[]>([]);
  const credit = ref<number>();
  /** Whether the service has ended the sign-in, so that nothing is synced any more. */
  const signInEnded = ref(false);

  /** The address that the service gave for the picture. `avatar` holds the picture itself. */
  let avatarAddress = '';
  const accountAnswer = useNewestAnswer();
  const creditAnswer = useNewestAnswer();
  let refreshing: Promise<boolean> | undefined;

  /** Reads the account; true when that worked. Only a clear "signed out" removes a known account. */
  function refreshAccount(options: RefreshOptions = {}): Promise<boolean> {
    if (refreshing && !options.force) return refreshing;
    const run: Promise<boolean> = readAccount(options.refreshSubscription)
      .catch(() => false)
      .finally(() => {
        if (refreshing === run) refreshing = undefined;
      });
    refreshing = run;
    return run;
  }

  async function readAccount(
    withSubscriptions = !loginState.value || !accountStateResolved.value,
  ): Promise<boolean> {
    const user = await accountAnswer.ask(window.cloud.userInfo());
    if (!user) return false;
    if (!user.ok) {
      if (isSignedOut(user)) {
        forgetAccount();
        const ended = await accountAnswer.ask(window.cloud.hasSignInEnded());
        if (ended?.ok) signInEnded.value = ended.data;
      }
      return false;
    }
    showUser(user.data);
    if (!withSubscriptions) accountStateResolved.value = true;
    else if (!(await readSubscriptions())) return true;
    stopLoginMonitoring();
    return true;
  }

  function showUser(user: CloudUser): void {
    nickname.value = maskAccountName(user.phone ?? '', user.mail ?? '');
    loginState.value = true;
    signInEnded.value = false;
    void showAvatar(typeof user.avatar === 'string' ? user.avatar.trim() : '');
  }

  /** Loads the account's picture. If that fails, it is tried again only when the account has another one. */
  async function showAvatar(address: string): Promise<void> {
    if (address === avatarAddress) return;
    avatarAddress = address;
    const answer = address ? await window.cloud.avatar() : undefined;
    if (address === avatarAddress) avatar.value = answer?.ok ? answer.data : '';
  }

  /** False when another refresh of the account has begun meanwhile. */
  async function readSubscriptions(): Promise<boolean> {
    const answer = await accountAnswer.ask(window.cloud.getSub());
    if (!answer?.ok) return answer !== undefined;
    subscriptionList.value = Array.isArray(answer.data) ? answer.data : [];
    accountStateResolved.value = true;
    return true;
  }

  function forgetAccount(): void {
    loginState.value = false;
    nickname.value = '';
    avatar.value = '';
    avatarAddress = '';
    subscriptionList.value = [];
    credit.value = undefined;
    accountStateResolved.value = true;
  }

  /** Signs the page out at once. A refresh that is under way can't bring the account back. */
  function resetAccount(): void {
    stopLoginMonitoring();
    accountAnswer.forget();
    signInEnded.value = false;
    forgetAccount();
  }

  async function refreshCredit(): Promise<boolean> {
    if (!loginState.value) {
      credit.value = undefined;
      return false;
    }
    const answer = await creditAnswer.ask(window.cloud.getCredit());
    if (!answer?.ok || typeof answer.data?.credit !== 'number') return false;
    credit.value = answer.data.credit;
    return true;
  }

  const loginPoll = new LoginPoll(
    () => refreshAccount({ force: true, refreshSubscription: true }),
    stopLoginMonitoring,
  );

  /** Opens the sign-in page in the system's browser, or throws when that can't be done. */
  async function login(): Promise<void> {
    accountStateResolved.value = false;
    loginPending.value = true;
    loginPoll.start();
    try {
      const opened = await window.utils.openUrl(userSiteUrl(SIGN_IN_PAGE));
      if (!opened.ok) throw new Error(opened.error);
    } catch (error) {
      stopLoginMonitoring();
      throw error;
    }
  }

  function stopLoginMonitoring(): void {
    loginPending.value = false;
    if (!loginState.value) accountStateResolved.value = true;
    loginPoll.stop();
  }

  async function logout(): Promise<ServiceResult> {
    stopLoginMonitoring();
    accountAnswer.forget();
    const result = await window.cloud.logout();
    if (result.ok) resetAccount();
    else void refreshAccount({ force: true });
    return result;
  }

  let endWatch: (() => void) | undefined;
  let returnRefresh: ReturnType<typeof setTimeout> | undefined;
  let lastReturnRefresh = 0;

  function startAccountStateMonitoring(): void {
    if (endWatch) return;
    endWatch = watchAttention({ onReturn: refreshOnReturn, everyMinute: () => void refreshAccount() });
    void refreshAccount({ force: true, refreshSubscription: true });
  }

  function refreshOnReturn(): void {
    if (loginPending.value) {
      loginPoll.lookNow();
      return;
    }
    clearTimeout(returnRefresh);
    const delay = Math.max(0, lastReturnRefresh + RETURN_REFRESH_SPACING - Date.now());
    returnRefresh = setTimeout(() => {
      lastReturnRefresh = Date.now();
      void refreshAccount({ force: true });
    }, delay);
  }

  function stopAccountStateMonitoring(): void {
    if (!endWatch) return;
    endWatch();
    endWatch = undefined;
    clearTimeout(returnRefresh);
    stopLoginMonitoring();
  }

  return {
    loginState,
    loginPending,
    accountStateResolved,
    nickname,
    avatar,
    subscriptionList,
    credit,
    signInEnded,
    creditLoading: creditAnswer.isWaiting,
    refreshAccount,
    refreshCredit,
    login,
    logout,
    resetAccount,
    stopLoginMonitoring,
    startAccountStateMonitoring,
    stopAccountStateMonitoring,
  };
});

export function isSignedOut(answer: ServiceFailure): boolean {
  return String(answer.code) === '1004' || answer.error === '请先登录';
}
