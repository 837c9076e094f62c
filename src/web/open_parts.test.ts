import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { until } from '../../test/peers/until';
import { closeParts, guardUnload, type OpenPart, registerOpenPart } from './open_parts';

const showErrorToast = vi.hoisted(() => vi.fn());
vi.mock('./widgets/toasts', () => ({ showErrorToast }));
vi.mock('./locales', () => ({ t: (path: string) => path }));

let calls: string[];
let leave: (() => void)[];
const app = { resumeUnload: vi.fn(), cancelClose: vi.fn() };

beforeEach(() => {
  calls = [];
  leave = [];
  vi.clearAllMocks();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  for (const [name, call] of Object.entries(app)) {
    call.mockImplementation(async () => {
      calls.push(name);
      return { ok: true };
    });
  }
  vi.stubGlobal('window', { app });
  vi.stubGlobal('document', { body: {} });
});
afterEach(() => {
  for (const one of leave) one();
});

/** Opens an editor on a server of its own. Its work stays unsaved until it is closed. */
function openEditor(name: string, answers: Partial<OpenPart> = {}): void {
  let unsaved = true;
  const part: OpenPart = {
    resourceKey: name,
    tabId: '',
    hasUnsaved: () => unsaved,
    async prepareClose() {
      calls.push(`ask ${name}`);
      return true;
    },
    async finishClose(committed) {
      calls.push(`${committed ? 'close' : 'let go'} ${name}`);
      if (committed) unsaved = false;
      return true;
    },
    disconnect: async () => Boolean(calls.push(`disconnect ${name}`)),
    ...answers,
  };
  leave.push(registerOpenPart(part));
}

/** Fires `beforeunload`. True when the page lets the window close. */
function unload(): boolean {
  const event = new Event('beforeunload', { cancelable: true });
  guardUnload(event);
  return !event.defaultPrevented;
}

/** Waits until a window that was held back is either closed or kept. */
const decided = () => until(() => expect(calls.at(-1)).toMatch(/^(resumeUnload|cancelClose)$/));

test('a window closes at once until something is unsaved, and again when that is closed', async () => {
  openEditor('saved', { hasUnsaved: () => false });
  expect(unload()).toBe(true);
  openEditor('draft');
  expect([unload(), unload()]).toEqual([false, false]);
  await decided();
  const asked = ['ask saved', 'ask draft', 'close saved', 'close draft', 'let go saved', 'let go draft'];
  expect(calls).toEqual([...asked, 'resumeUnload']);
  expect(unload()).toBe(true);
});

const stays = async () => false;
const breaks = () => Promise.reject(new Error('broken'));

test.each<[string, Partial<OpenPart>, string[], number]>([
  ['is kept by the person', { prepareClose: stays }, ['let go first'], 0],
  ['breaks down when asked', { prepareClose: breaks }, ['let go first'], 1],
  ['does not close', { finishClose: stays }, ['close first', 'let go first', 'let go third'], 1],
  [
    'brings another one along',
    { prepareClose: async () => openEditor('late') === undefined },
    ['let go first', 'let go second'],
    0,
  ],
])('a window stays with all that is open when one part %s', async (_case, second, rest, toasts) => {
  openEditor('first');
  openEditor('second', second);
  openEditor('third');
  expect(unload()).toBe(false);
  await decided();
  expect(calls.filter((call) => !call.startsWith('ask'))).toEqual([...rest, 'cancelClose']);
  expect(calls).not.toContain('ask late');
  expect(showErrorToast).toHaveBeenCalledTimes(toasts);
  expect(unload()).toBe(false);
  await decided();
});

test('a server that is being closed is not asked again by its window', async () => {
  let answer = (_closes: boolean) => {};
  openEditor('web', { prepareClose: () => new Promise((given) => (answer = given)) });
  const errors = { failed: 'global.errMessage', held: 'global.errMessage' } as never;
  const closed = closeParts({ resourceKey: 'web' }, { errors });
  expect(unload()).toBe(false);
  await decided();
  expect(calls).toEqual(['cancelClose']);
  answer(true);
  expect(await closed).toBe(true);
  expect(calls.slice(1)).toEqual(['disconnect web', 'close web', 'let go web']);
});
