/*
 * Checks the steps in which the open parts of a server are closed, and what the person is asked on
 * the way. Two parts are registered for one tab: one has a session with transfers, the other can
 * hold the close back. Both write their steps to `calls`, so a test can compare the order.
 * Dialogs, toasts and translations are replaced, while the registry of parts and the search for
 * unfinished transfers are the program's own.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { unfinishedIn } from '../files/transfers/unfinished_transfers';
import { isSessionClosing, registerOpenPart } from '../open_parts';
import { closeOnServer } from './close_guard';

/**
 * Vitest moves `vi.mock` above the imports, so what its factories use must be hoisted too.
 */
const mocks = vi.hoisted(() => ({ askToConfirm: vi.fn(), showErrorToast: vi.fn() }));
vi.mock('../widgets/dialogs/confirm_dialog', () => ({ askToConfirm: mocks.askToConfirm }));
vi.mock('../widgets/toasts', () => ({ showErrorToast: mocks.showErrorToast }));
vi.mock('../locales', () => ({
  // A text becomes the last part of its path and its values, such as "transfers web 2".
  t: (path: string, values: object = {}) => [path.split('.').at(-1), ...Object.values(values)].join(' '),
}));

const calls: string[] = [];
const leave: (() => void)[] = [];
const answers = { prepare: true, disconnect: true as boolean | Error };
const sftp = {
  resolveTransferSource: vi.fn(),
  listTransferTasks: vi.fn(),
};

beforeEach(() => {
  calls.length = 0;
  Object.assign(answers, { prepare: true, disconnect: true });
  // This forgets the calls but keeps the answers, so each answer that a case may change is set
  // again below.
  vi.clearAllMocks();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.stubGlobal('window', { sftp });
  vi.stubGlobal('document', { body: {} });
  sftp.resolveTransferSource.mockResolvedValue({ ok: true, data: { sourceId: 's' } });
  // Two of these tasks count as unfinished: the running and the paused one of this session. One of
  // the others is done, and one belongs to another session.
  sftp.listTransferTasks.mockResolvedValue({
    ok: true,
    data: {
      tasks: [
        { termId: 'session', state: 'running' },
        { termId: 'session', state: 'paused' },
        { termId: 'session', state: 'done' },
        { termId: 'other', state: 'running' },
      ],
    },
  });
  mocks.askToConfirm.mockResolvedValue(true);
  const part = { resourceKey: 'web', tabId: 'tab' };
  leave.push(
    registerOpenPart({
      ...part,
      getTermId: () => 'session',
      findWork: () => unfinishedIn('session', 'web', 'web'),
      async disconnect() {
        calls.push('disconnect');
        if (answers.disconnect instanceof Error) throw answers.disconnect;
        return answers.disconnect;
      },
    }),
    registerOpenPart({
      ...part,
      async prepareClose() {
        calls.push('prepare');
        return answers.prepare;
      },
      async finishClose(committed) {
        calls.push(committed ? 'commit' : 'release');
        return true;
      },
    }),
  );
});
afterEach(() => {
  // `splice` empties the list while the parts are taken out of the registry, so none is left for
  // the next test.
  for (const one of leave.splice(0)) one();
});

const asked = () => mocks.askToConfirm.mock.calls.map(([question]) => question.txt1);
/**
 * A full close ends with two calls of `finishClose`, first with true and then with false.
 */
const all = ['prepare', 'disconnect', 'commit', 'release'];

// Each row has a name, a change to the answers, the result, the steps, the questions and the error
// toasts. Unsaved work stops the close before any question. After a refusal or a failed
// disconnect, the parts are released without a commit.
test.each<[string, () => unknown, boolean, string[], string[], string[]]>([
  ['agreed', () => {}, true, all, ['transfers web 2'], []],
  [
    'refused',
    () => mocks.askToConfirm.mockResolvedValue(false),
    false,
    ['prepare', 'release'],
    ['transfers web 2'],
    [],
  ],
  ['unsaved work stays', () => Object.assign(answers, { prepare: false }), false, ['prepare'], [], []],
  [
    'never a transfer',
    () => sftp.resolveTransferSource.mockResolvedValue({ ok: true, data: null }),
    true,
    all,
    [],
    [],
  ],
  [
    'history unreadable',
    () => sftp.listTransferTasks.mockResolvedValue({ ok: false }),
    true,
    all,
    ['unknown web'],
    [],
  ],
  [
    'no answer',
    () => sftp.resolveTransferSource.mockRejectedValue(new Error()),
    true,
    all,
    ['uncertain'],
    [],
  ],
  [
    'a session that does not end',
    () => Object.assign(answers, { disconnect: new Error('stuck') }),
    false,
    ['prepare', 'disconnect', 'release'],
    ['transfers web 2'],
    ['closeConnectionError'],
  ],
])('closing a server, %s', async (_, arrange, closes, order, questions, errors) => {
  // This runs after `beforeEach`, so it replaces the usual answers for one case.
  arrange();
  expect(await closeOnServer({ resourceKey: 'web' })).toBe(closes);
  expect(calls).toEqual(order);
  expect(asked()).toEqual(questions);
  expect(mocks.showErrorToast.mock.calls.flat()).toEqual(errors);
  // The mark on the session must go however the close ends.
  expect(isSessionClosing('session')).toBe(false);
});

test('only what is meant is touched, and one close of a server runs at a time', async () => {
  // No part is registered under this key, so there is nothing to hold the close back.
  expect(await closeOnServer({ resourceKey: 'db' })).toBe(true);
  expect(await closeOnServer({ resourceKey: 'web', tabIds: ['another tab'] })).toBe(true);
  expect(calls).toEqual([]);
  // This isn't awaited, so that the next lines meet a close that is still running. The session is
  // marked before the call returns its promise.
  const first = closeOnServer({ resourceKey: 'web', tabIds: ['tab'] }, 'reconnect');
  expect(isSessionClosing('session')).toBe(true);
  expect(await closeOnServer({ resourceKey: 'web' })).toBe(false);
  expect(await first).toBe(true);
  // The refused second close has left no step. For a reconnect the session ends, but the other
  // part is neither prepared nor finished.
  expect(calls).toEqual(['disconnect']);
});
