/*
 * Checks how the account store reacts to good, failing and late answers, to a sign-in in progress
 * and to the window getting focus. Before each test the mocked calls get their default answers
 * again and a new Pinia gives a store without state, so a test sets only the answers that differ.
 * Time is fake, so delayed refreshes run only when a test advances the clock.
 */
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { useCloudAccountStore } from './cloud_account';

const cloud = {
  userInfo: vi.fn(),
  hasSignInEnded: vi.fn(),
  avatar: vi.fn(),
  getSub: vi.fn(),
  getCredit: vi.fn(),
  logout: vi.fn(),
};
const openUrl = vi.fn();
/**
 * The stubbed `hasFocus` reads this at each call, so a test can change it midway.
 */
let focused: boolean;

const SIGNED_IN = {
  ok: true,
  data: { phone: '13812345678', mail: '', avatar: 'https://cloud.example/a.png' },
};
const SIGNED_OUT = { ok: false, error: '请先登录', code: 1004 };

beforeEach(() => {
  vi.useFakeTimers();
  setActivePinia(createPinia());
  focused = true;
  // Also drops one-time answers that an earlier test left unused.
  for (const call of Object.values(cloud)) call.mockReset();
  cloud.userInfo.mockResolvedValue(SIGNED_IN);
  cloud.avatar.mockResolvedValue({ ok: true, data: 'data:image/png;base64,' });
  cloud.getSub.mockResolvedValue({ ok: true, data: [{ id: 1 }] });
  openUrl.mockReset().mockResolvedValue({ ok: true });
  // A real event target, because tests dispatch "focus" on the window.
  const page = new EventTarget();
  vi.stubGlobal('window', Object.assign(page, { cloud, utils: { openUrl } }));
  vi.stubGlobal(
    'document',
    Object.assign(new EventTarget(), { visibilityState: 'visible', hasFocus: () => focused }),
  );
});
afterEach(() => vi.useRealTimers());

test('only a clear "signed out" takes a known account away', async () => {
  const account = useCloudAccountStore();
  expect(await account.refreshAccount()).toBe(true);
  expect(account).toMatchObject({
    loginState: true,
    nickname: '138****5678',
    avatar: 'data:image/png;base64,',
  });

  cloud.userInfo.mockResolvedValueOnce({ ok: false, error: 'server down', code: 500 });
  expect(await account.refreshAccount()).toBe(false);
  expect(account.loginState).toBe(true);

  // The code is a string here; `isSignedOut` converts it before comparing, so 1004 and '1004'
  // count alike.
  cloud.userInfo.mockResolvedValueOnce({ ...SIGNED_OUT, error: '', code: '1004' });
  cloud.hasSignInEnded.mockResolvedValueOnce({ ok: true, data: true });
  await account.refreshAccount();
  expect(account).toMatchObject({
    ...{ loginState: false, nickname: '', subscriptionList: [] },
    signInEnded: true,
  });
});

test('an answer that arrives after signing out brings nothing back', async () => {
  const account = useCloudAccountStore();
  let answer = (_: object) => {};
  // The executor runs at once, so `answer` already resolves this promise when it is called below.
  cloud.userInfo.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
  const late = account.refreshAccount();
  account.resetAccount();
  answer(SIGNED_IN);
  // `SIGNED_IN` would otherwise give true; `resetAccount` has made the store forget the request.
  expect(await late).toBe(false);
  expect(account.loginState).toBe(false);
});

test('signing in: looks only while somebody is there, at once on return, and gives up after 30 seconds', async () => {
  const account = useCloudAccountStore();
  cloud.userInfo.mockResolvedValue(SIGNED_OUT);
  account.startAccountStateMonitoring();
  await vi.advanceTimersByTimeAsync(0);
  await account.login();
  expect(openUrl).toHaveBeenCalledWith(expect.stringMatching(/\/login\/authorize\?pageType=kv-term$/));

  focused = false;
  // Clears the counted calls but keeps the signed-out answer.
  cloud.userInfo.mockClear();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(cloud.userInfo).not.toHaveBeenCalled();

  focused = true;
  window.dispatchEvent(new Event('focus'));
  await vi.advanceTimersByTimeAsync(0);
  expect(cloud.userInfo).toHaveBeenCalledTimes(1);
  expect(account.loginPending).toBe(true);

  // With the 10 seconds above this makes 32, just past the limit of 30.
  await vi.advanceTimersByTimeAsync(22_000);
  expect(account).toMatchObject({ loginPending: false, accountStateResolved: true });
  account.stopAccountStateMonitoring();
});

test('a browser that cannot be opened ends the sign-in with its reason', async () => {
  const account = useCloudAccountStore();
  openUrl.mockResolvedValue({ ok: false, error: '无法打开网址' });
  // `login` ends the waiting before it throws again, so the flag is already false afterwards.
  await expect(account.login()).rejects.toThrow('无法打开网址');
  expect(account.loginPending).toBe(false);
});

test('returning to the window refreshes at most once a second', async () => {
  const account = useCloudAccountStore();
  account.startAccountStateMonitoring();
  // Lets the refresh that monitoring starts with finish, so that it isn't counted below.
  await vi.advanceTimersByTimeAsync(0);
  cloud.userInfo.mockClear();
  // Focus comes at 0, 100 and 200 ms. The first refreshes at once; the second waits about 900 ms,
  // and the third replaces that timer with one of about 800 ms, which the 300 ms here don't reach.
  for (let switches = 0; switches < 3; switches++) {
    window.dispatchEvent(new Event('focus'));
    await vi.advanceTimersByTimeAsync(100);
  }
  expect(cloud.userInfo).toHaveBeenCalledTimes(1);
  account.stopAccountStateMonitoring();
});
