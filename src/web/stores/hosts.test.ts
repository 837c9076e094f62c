/*
 * Tests that the hosts store never passes off an outdated list as current, and that open servers
 * follow what is saved. A stubbed bridge holds every list request until the test releases it, so
 * that saved hosts can change while a reading is under way. Change events are sent by hand through
 * the collected listeners. The steps build on each other: each starts from the hosts and servers
 * that the one before has left.
 */
import { createPinia, setActivePinia } from 'pinia';
import { expect, test, vi } from 'vitest';
import { until } from '../../../test/peers/until';
import type { RecordList } from '../../types/record_list';
import { useHostsStore } from './hosts';
import { TabType, useTerminalStore } from './terminal';

vi.mock('../locales', () => ({ t: (path: string) => path }));

let saved = [{ id: '1', name: 'old', pass: 'old' }];
let refusal: object | undefined;
const answers: (() => void)[] = [];
const listeners: ((lists: RecordList[]) => void)[] = [];
vi.stubGlobal('window', {
  terminal: {
    list() {
      // The list is taken at the call, not when the answer is released, and carries no password.
      // That comes only from a single host's `get`.
      const listed = saved.map(({ pass, ...host }) => host);
      const answer = refusal ?? { ok: true, data: { groups: [], ungroupedTerminals: listed } };
      return new Promise((resolve) => answers.push(() => resolve(answer)));
    },
    async get(id: string) {
      const data = saved.find((host) => host.id === id);
      return data ? { ok: true, data } : { ok: false };
    },
  },
  records_callbacks: { on: (listener: (typeof listeners)[0]) => listeners.push(listener) },
});
/**
 * Waits for at least one request before releasing, since a reading may start some turns later.
 * Taking the requests out of the array keeps later ones held back.
 */
const answer = async () => {
  await until(() => expect(answers).not.toEqual([]));
  for (const give of answers.splice(0)) give();
};

test('whoever waits for the hosts gets what is saved at the call, and open servers connect by it', async () => {
  setActivePinia(createPinia());
  const [hosts, terminal] = [useHostsStore(), useTerminalStore()];
  // Only id 1 is among the saved hosts. The server with id 2 shows that one without a saved record
  // keeps its data.
  for (const key of ['terminal:1', 'adhoc:2']) {
    const server = { key, id: key.slice(-1), name: 'old', iconName: '', params: { pass: 'old' } as never };
    terminal.setServerList(server, TabType.terminal);
  }
  const shown = () => terminal.serverList.map(({ name, params }) => [name, params.pass]);

  // Creating the store has already begun a reading, which listed the old host. The reload below is
  // asked for during it and must therefore wait for a second one.
  await until(() => expect(answers).not.toEqual([]));
  saved = [{ id: '1', name: 'new', pass: 'new' }];
  let done = false;
  const reloaded = hosts.reload().then(() => (done = true));
  await answer();
  expect([done, shown()[0]]).toEqual([false, ['old', 'old']]);
  await answer();
  await reloaded;
  expect(shown()).toEqual([
    ['new', 'new'],
    ['old', 'old'],
  ]);

  // A refresh that fails must not count as one that worked.
  refusal = { ok: false, error: 'locked' };
  const refused = hosts.reload();
  await answer();
  expect([await refused, hosts.hosts.length]).toEqual([refusal, 1]);

  refusal = undefined;
  saved = [];
  expect(hosts.findCurrent('1')).toMatchObject({ name: 'new' });
  // The event alone makes the present list count as outdated, before the new reading has been
  // answered.
  for (const tell of listeners) tell(['hosts']);
  expect(hosts.findCurrent('1')).toBeUndefined();
  await answer();
  await until(() => expect(hosts.hosts).toEqual([]));
  // The host is gone from the list, yet its open server keeps the data it had last.
  expect(shown()[0]).toEqual(['new', 'new']);
});
