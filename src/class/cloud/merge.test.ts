/*
 * Runs two or three installations against one cloud service on this machine and checks that they
 * end with the same records, lists and settings. A typical test fills `office`, shares that with
 * `laptop` by `syncAll`, lets both change things apart from each other, syncs again and compares
 * what both hold. The work on a device goes through its `do`, which is where `requireHandle` finds
 * that device's database and store. Faults, fake clocks and mocked `finish` calls break a sync off
 * at a chosen point, and the next syncs have to make up for it. Where the order of two changes
 * matters, the tests push by hand before they call `syncAll`.
 */
import { eq } from 'drizzle-orm';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { CloudService, type Fault } from '../../../test/peers/cloud_service';
import { dice } from '../../../test/peers/dice';
import { Installation } from '../../../test/peers/installation';
import { buildSettings } from '../../common/build_settings';
import { requireHandle } from '../../common/common';
import { CloudSyncNote } from '../../entity/cloud_sync_note';
import { CommandGroup } from '../../entity/command';
import { SavedProxy } from '../../entity/proxy';
import { TermGroup } from '../../entity/term_group';
import { Terminal } from '../../entity/terminal';
import type { HostFields } from '../../types/saved_host';
import { selectModels } from '../ai/models';
import { addProvider, listProviders } from '../ai/providers';
import { commandTree } from '../commands/command_tree';
import { addCommand, deleteCommand, updateCommand } from '../commands/commands';
import { addCredential, deleteCredential, listCredentials, updateCredential } from '../hosts/credentials';
import { addGroup, deleteGroup, moveGroup } from '../hosts/groups';
import { addHost, deleteHost, getHost, moveHost, updateHost } from '../hosts/hosts';
import { addProxy, deleteProxy, listProxies } from '../proxy/saved_proxies';
import { writeSetting } from '../settings/app_settings';
import { getShortcuts, resetAllShortcuts, resetShortcut, setShortcut } from '../settings/shortcut_overrides';
import { forgetLeft, SyncHistory } from './history';
import { Merge } from './merge';
import { keepOrder } from './shown_lists';

let service: CloudService;
let office: Installation;
let laptop: Installation;

// The service has to listen before the installations are made, since its address goes into
// `buildSettings.api` and both sign in at once. A sign-in without a name is one to the account
// `ada`, whose changes some tests read or add to directly. Both devices therefore share one
// history from the start.
beforeEach(async () => {
  service = new CloudService();
  buildSettings.api = await service.listen();
  office = new Installation();
  laptop = new Installation();
  await office.signIn();
  await laptop.signIn();
});
afterEach(() => {
  office.close();
  laptop.close();
  service.close();
});

/**
 * One round isn't enough. In the first, `office` pulls before `laptop` has sent anything, so it
 * gets the laptop's changes in the second round, and what its merge adds then goes out in time for
 * the laptop's last pull. Faults are switched off first, because the random test leaves its last
 * one installed.
 */
async function syncAll(): Promise<void> {
  service.fault = () => undefined;
  for (const one of [office, laptop, office, laptop]) {
    await one.pull();
    await one.push();
  }
}

/**
 * `others` is spread last and so replaces the defaults. The tests combine the numbers with ids:
 * `auType` 0 goes with a login of the host's own and 2 with a `credentialId`; `proxyType` 0 stands
 * for a direct way, 1 goes with a `proxyId` and 2 with a `jumpId`.
 */
const server = (host: string, others = {}) => ({
  ...{ name: host, host, port: 22, osType: 0, auType: 0, user: 'root', pass: 'secret', proxyType: 0 },
  ...others,
});

/** The saved hosts as "id=host group way". */
const hosts = (one: Installation) =>
  one.do(() => {
    const rows = requireHandle('dataSource').select().from(Terminal).orderBy(Terminal.id).all();
    return rows.map(({ id, host, groupId, proxyType }) => `${id}=${host} ${groupId} ${proxyType}`);
  });

/** Saves the host with other values in some of its fields. */
function change(id: string, fields: Partial<HostFields>): void {
  // `getHost` gives the group as an object, while `updateHost` takes its id, with an empty string
  // for the top. The other fields are handed back with their present values, so the host differs
  // just in what `fields` names. `fields` comes last, so that a `groupId` in it wins over the
  // present group.
  const { group, ...host } = getHost(id);
  updateHost(id, { ...host, groupId: group?.id ?? '', ...fields });
}

test.each([1, 4, 5])(
  'whatever breaks off or comes in between, all records end alike and none of one device alone is lost (%i)',
  async (seed) => {
    // The choices of the test come from these dice, so the seed in the title names the run.
    // `steps` keeps a journal of it, which the assertions at the end print when they fail.
    const roll = dice(seed);
    service.changesAtOnce = seed;
    const steps: string[] = [];
    const expected = new Map<string, string>();
    let value = 0;
    // Records called `shared` are changed by both devices, and either value may win, so for them
    // the test asks just for equality. Records with a device's own name are changed there alone
    // and aren't deleted, so `expected` holds their last value, which has to survive. `value`
    // grows with each edit on either device, so no two edits look alike.
    const edit = (one: Installation) => {
      const name = one === office ? 'office' : 'laptop';
      const id = roll(2) ? `shared ${roll(3)}` : `${name} ${roll(3)}`;
      value += 1;
      steps.push(`${name}: ${id} = ${value}`);
      const saved = one.commands().some((command) => command.startsWith(`${id}=`));
      if (id.startsWith('shared') && saved && roll(4) === 0) one.do(() => deleteCommand(id));
      else one.save(id, String(value));
      one.do(() => writeSetting('app.terminal.keepAlive.interval', value));
      if (!id.startsWith('shared')) expected.set(id, `${id}=${value}`);
    };
    const reorganise = (one: Installation) =>
      one.do(() => {
        const database = requireHandle('dataSource');
        // The rolled index may lie beyond the end of the rows. Then there is no group, which means
        // the top, or no host, in which case the branches below add one. Ids are built from
        // `value`, which both devices share, so two new records can't get the same id by accident.
        const group = database.select().from(TermGroup).all()[roll(3)]?.id ?? null;
        const host = database.select().from(Terminal).all()[roll(4)]?.id;
        value += 1;
        steps.push(`${one === office ? 'office' : 'laptop'}: host ${host}, group ${group}, ${value}`);
        if (!host || roll(3) === 0) addHost(server(`${value}`, { groupId: group }), `h${value}`);
        else if (roll(4) === 1) change(host, roll(2) ? { remark: `${value}` } : { pass: `${value}` });
        else if (group && roll(4) === 0) deleteGroup(group);
        else if (!group || roll(4) === 0) addGroup(null, `${value}`, `g${value}`);
        else moveHost(host, group, roll(3));
      });
    for (let step = 0; step < 60; step++) {
      const one = roll(2) ? office : laptop;
      // The service calls this for its requests, so an edit made here falls into the middle of a
      // running sync of the same device. That is how a record can change between the moment it is
      // read for sending and the reply.
      service.fault = (path) => {
        if (roll(5) === 0) edit(one);
        // With a roll from 0 to 23, the values 0 to 3 pick one of the four faults and the others
        // give undefined. So about one cloud request in six goes wrong, and requests to other
        // paths go through.
        const faults: (Fault | undefined)[] = ['refuse', 'unauthorized', 'cut', 'lost'];
        const fault = path.startsWith('/cloud') ? faults[roll(24)] : undefined;
        steps.push(`${path} ${fault ?? ''}`);
        return fault;
      };
      // Of eleven equally likely results, 0 to 3 stand for a restart, expired tokens, a pull and a
      // push, 4 to 7 for an edit, and 8 to 10 for work on hosts and groups. Edits outnumber syncs,
      // so several changes usually pile up before they are sent.
      const action = roll(11);
      if (action === 0) one.restart();
      else if (action === 1) service.expireTokens();
      else if (action === 2) await one.pull();
      else if (action === 3) await one.push();
      else if (action < 8) edit(one);
      else reorganise(one);
    }
    await syncAll();
    const interval = (one: Installation) =>
      one.do(() => requireHandle('store').get('app.terminal.keepAlive.interval'));
    expect([office.commands(), interval(office)], steps.join('\n')).toEqual([
      laptop.commands(),
      interval(laptop),
    ]);
    expect(hosts(office), steps.join('\n')).toEqual(hosts(laptop));
    const details = (one: Installation) =>
      one.do(() => {
        const rows = requireHandle('dataSource').select().from(Terminal).orderBy(Terminal.id).all();
        return rows.map(({ id, remark, pass }) => `${id}: ${remark}, ${pass}`);
      });
    expect(details(office), steps.join('\n')).toEqual(details(laptop));
    // The list may also hold shared commands, whose values can't be foretold, so this asks only
    // that the expected ones are among them. Equality of the two devices alone wouldn't do: it
    // would also hold if both had lost the same record.
    expect(office.commands(), steps.join('\n')).toEqual(expect.arrayContaining([...expected.values()]));
  },
);

// The second column is what `office` changes, the third what `laptop` changes, and the last what
// both must show afterwards. Fields that are independent are simply joined. Address and login
// belong together: when one device sets the host to `new` and the other sets a new user and
// password, the name `web` is taken over, but the host stays `old`, so the new password isn't sent
// to an address that it wasn't meant for.
test.each<[string, Partial<HostFields>, Partial<HostFields>, object]>([
  [
    'a note leaves a new password',
    { pass: 'new' },
    { remark: 'rack 4' },
    { pass: 'new', remark: 'rack 4', host: 'old' },
  ],
  [
    'a new address never meets the login of another',
    { host: 'new', name: 'web' },
    { user: 'me', pass: 'mine' },
    { name: 'web', host: 'old', user: 'me', pass: 'mine' },
  ],
  [
    'a new password leaves a new proxy',
    { proxyType: 1, proxyId: 'p' },
    { pass: 'new' },
    { pass: 'new', proxyType: 1, proxyId: 'p' },
  ],
  [
    'a note leaves a new group',
    { groupId: 'g' },
    { remark: 'rack 4' },
    { group: { id: 'g' }, remark: 'rack 4' },
  ],
])('%s that another device has given meanwhile', async (_, here, there, both) => {
  office.do(() => {
    addGroup(null, 'group', 'g');
    addProxy({ name: 'p', host: 'proxy', port: 1080, protocol: 2, user: '', pass: '' }, 'p');
    addHost(server('old'), 'a');
  });
  await syncAll();
  for (const isHasty of [false, true]) {
    // Puts the host back to its first state, since the second round starts from the result of the
    // first. `server` has no remark and no group, so both are emptied here by name; otherwise a
    // value from the round before would remain and the second check could pass without any merge.
    office.do(() => change('a', { ...server('old'), remark: '', groupId: '' }));
    await syncAll();
    office.do(() => change('a', here));
    laptop.do(() => change('a', there));
    // In the hasty round both devices send their changes before they get the other one's.
    if (isHasty) await office.push();
    await laptop.push();
    await syncAll();
    for (const one of [office, laptop])
      expect(
        one.do(() => getHost('a')),
        `${isHasty}`,
      ).toMatchObject(both);
    // Equal records aren't enough: a merge that leaves something waiting would send it with the
    // next push, and the devices could go on answering each other.
    expect([office.waiting(), laptop.waiting()]).toEqual([0, 0]);
  }
});

// The number is how many days the laptop's clock is off. A clock that is behind makes the laptop's
// morning edit look older still, so the evening edit wins as before. With a clock 365 days ahead,
// the morning edit bears the later time and wins on both devices. The result may then be the older
// one, but it is still the same everywhere.
test.each([
  ['the laptop sends first', 0, ['laptop', 'office'], 'in the evening'],
  ['the office sends first', 0, ['office', 'laptop'], 'in the evening'],
  ['a clock that is a year behind', -365, ['laptop', 'office'], 'in the evening'],
  ['a clock that is a year ahead may choose the other one', 365, ['laptop', 'office'], 'morning'],
] as const)(
  'of two unsent changes of a field the later one stands on both devices: %s',
  async (_, days, order, newest) => {
    office.do(() => addHost(server('old'), 'a'));
    await syncAll();
    const noon = Date.UTC(2027, 0, 2, 12);
    const at = async (hour: number, one: Installation, work: () => unknown) => {
      // Hours count from noon, so -4 is 8 o'clock and 6 is 18 o'clock. Only the laptop's clock is
      // skewed, and it is skewed for its pushes and pulls as well, as a wrong clock would be on a
      // real machine.
      const skew = one === laptop ? days * 86_400_000 : 0;
      vi.setSystemTime(noon + hour * 3_600_000 + skew);
      await work();
    };
    const edit = (one: Installation, time: string) =>
      one.do(() => {
        change('a', { pass: time, remark: time });
        // The setting is a number, so the length of the text stands for it: 7 for `morning` and 14
        // for `in the evening`. The check at the end can then derive it from the same `newest`.
        writeSetting('app.terminal.keepAlive.interval', time.length);
      });
    // Just `Date` is faked. The requests to the service still need real timers, and with those
    // stopped too a sync could wait forever.
    vi.useFakeTimers({ toFake: ['Date'] });
    try {
      await at(-4, laptop, () => edit(laptop, 'morning'));
      // The laptop changes the name later than its password, but before the evening edit of the
      // office. No one else touches the name, so `web` has to stand in all four cases, even where
      // the laptop loses the password and the remark. The times are thus compared for a field and
      // not for the whole host.
      await at(-3, laptop, () => laptop.do(() => change('a', { name: 'web' })));
      await at(6, office, () => edit(office, 'in the evening'));
      for (const name of [...order, ...order]) {
        const one = name === 'office' ? office : laptop;
        await at(7, one, () => one.push());
      }
      for (const one of [office, laptop]) {
        await at(8, one, () => one.pull());
        expect(one.do(() => getHost('a'))).toMatchObject({
          ...{ name: 'web', pass: newest, remark: newest },
        });
        const interval = one.do(() => requireHandle('store').get('app.terminal.keepAlive.interval'));
        expect(interval).toBe(newest.length);
      }
    } finally {
      vi.useRealTimers();
    }
  },
);

// The number is the hour of the deletion, while the edit is made at 10. Deleted at 12, the host is
// gone on both devices, whoever sends first. Deleted at 8, the later edit wins and the host comes
// back to the office, although its deletion reaches the cloud first. In that last case the clock
// is set back between the two steps, which changes the recorded times but not the order of the
// calls.
test.each([
  ['after an edit', 'the laptop sends first', 12, ['laptop', 'office'], []],
  ['after an edit', 'the office sends first', 12, ['office', 'laptop'], []],
  ['before an edit', 'the office sends first', 8, ['office', 'laptop'], ['a=edited null 0']],
] as const)('a server that is deleted %s: %s', async (_, __, hour, order, left) => {
  office.do(() => addHost(server('old'), 'a'));
  await syncAll();
  const at = (time: number) => vi.setSystemTime(Date.UTC(2027, 0, 2, time));
  vi.useFakeTimers({ toFake: ['Date'] });
  try {
    at(10);
    laptop.do(() => change('a', { host: 'edited' }));
    at(hour);
    office.do(() => deleteHost('a'));
    at(14);
    for (const name of order) await (name === 'office' ? office : laptop).push();
    await syncAll();
  } finally {
    vi.useRealTimers();
  }
  expect([hosts(office), hosts(laptop)]).toEqual([left, left]);
});

// The drag happens at 12 and the form is saved at 10 or at 14, so the later of the two decides
// about the group. The form also changes the value to `ls -l`, which nobody else touches; it has
// to arrive even where the form loses the group.
test.each([
  ['the form is saved first', 10, 'dragged'],
  ['the form is saved last', 14, 'chosen'],
] as const)(
  'a command stands in its newest group, chosen in its form or dragged there: %s',
  async (_, hour, newest) => {
    office.do(() => {
      for (const id of ['chosen', 'dragged']) commandTree.addGroup('', id, id);
      addCommand({ name: 'list', value: 'ls' }, 'a');
    });
    await syncAll();
    vi.useFakeTimers({ toFake: ['Date'] });
    try {
      vi.setSystemTime(Date.UTC(2027, 0, 2, hour));
      laptop.do(() => updateCommand('a', { name: 'list', value: 'ls -l', groupId: 'chosen' }));
      vi.setSystemTime(Date.UTC(2027, 0, 2, 12));
      office.do(() => commandTree.move('a', 'command', 'dragged', 1));
      vi.setSystemTime(Date.UTC(2027, 0, 2, 16));
      await syncAll();
    } finally {
      vi.useRealTimers();
    }
    for (const one of [office, laptop])
      expect(one.do(() => commandTree.listRecords())).toMatchObject([{ value: 'ls -l', groupId: newest }]);
  },
);

test('the whole record of an earlier version takes back nothing that is still to be sent', async () => {
  office.do(() => addHost(server('old'), 'a'));
  await syncAll();
  office.do(() => change('a', { pass: 'new' }));
  // A whole record doesn't tell which of its fields were meant. This one still carries the old
  // password next to the new remark, while the office has a new password that it hasn't sent yet.
  // The remark has to be taken over and the password kept.
  const Value = JSON.stringify({ ...server('old'), id: 'a', remark: 'rack 4', groupId: '' });
  service.addChange('ada', { TableName: 'terminal', ExtId: 'a', Action: 'update', Value });
  await syncAll();
  for (const one of [office, laptop])
    expect(one.do(() => getHost('a'))).toMatchObject({ pass: 'new', remark: 'rack 4' });
  // Earlier versions take over everything that the newest change holds.
  expect(JSON.parse(service.changesOf('ada').at(-1)?.Value ?? '')).toMatchObject({
    ...{ host: 'old', pass: 'new', remark: 'rack 4' },
  });
});

test('shortcuts that two machines set apart are there on both, though an earlier version sends all of them as one', async () => {
  const both = async () => {
    await syncAll();
    const overrides = [office, laptop].map((one) => one.do(() => getShortcuts().overrides));
    expect(overrides[1]).toEqual(overrides[0]);
    return overrides[0];
  };
  office.do(() => {
    setShortcut('tab.new', 'ctrl+alt+KeyN');
    setShortcut('tab.next', 'ctrl+alt+KeyM');
  });
  await both();
  // Both devices change the same set of shortcuts before either syncs. Merged one by one, the
  // result holds the additions of both and loses `tab.next`, which was reset. A null is a value of
  // its own here: `tab.last` stays in the overrides as null, whereas a reset removes the entry.
  office.do(() => setShortcut('session.clear', 'ctrl+alt+KeyK'));
  laptop.do(() => {
    resetShortcut('tab.next');
    setShortcut('tab.last', null);
  });
  const apart = { 'tab.new': 'ctrl+alt+KeyN', 'session.clear': 'ctrl+alt+KeyK', 'tab.last': null };
  expect(await both()).toEqual(apart);

  const key = `app.shortcuts.overrides.${process.platform}`;
  office.do(() => setShortcut('tab.rename', 'F4'));
  // This set replaces the earlier one, so what it doesn't name, such as `tab.new`, is gone
  // afterwards. The office's unsent `F4` for `tab.rename` still wins over `F8`, and `tab.prev` is
  // new and comes along. The last change in the cloud must then hold the joined set, for readers
  // that take it as a whole.
  const Value = JSON.stringify({ id: key, value: { 'tab.rename': 'F8', 'tab.prev': 'F9' } });
  service.addChange('ada', { TableName: 'config', ExtId: key, Action: 'config', Value });
  expect(await both()).toEqual({ 'tab.rename': 'F4', 'tab.prev': 'F9' });
  expect(JSON.parse(service.changesOf('ada').at(-1)?.Value ?? '')).toMatchObject({
    value: { 'tab.rename': 'F4', 'tab.prev': 'F9' },
  });

  laptop.do(resetAllShortcuts);
  expect(await both()).toEqual({});
});

/** Hosts, groups of hosts, and commands among their groups, each list in its order. */
const lists = (one: Installation) =>
  one.do(() => {
    const database = requireHandle('dataSource');
    const hosts = database.select().from(Terminal).orderBy(Terminal.sort).all();
    const groups = database.select().from(TermGroup).orderBy(TermGroup.sort).all();
    return [hosts, groups, commandTree.tree()].map((list) => list.map(({ id }) => id));
  });

const addToLists = (id: string) => {
  addHost(server(id), id);
  addGroup(null, id, `group ${id}`);
  addCommand({ name: id, value: 'ls' }, `command ${id}`);
};

/**
 * Takes a place counted from 0. Hosts and their groups use it as it is, while the command tree
 * counts from 1, so place 0 becomes 1 there and the three lists move alike.
 */
function moveInLists(id: string, place: number): void {
  moveHost(id, null, place);
  moveGroup(`group ${id}`, null, place);
  commandTree.move(`command ${id}`, 'command', '', place + 1);
}

test('lists stand in one order everywhere, though one device has tidied up and both have added to them', async () => {
  for (const id of ['a', 'b', 'c', 'd']) office.do(() => addToLists(id));
  await syncAll();
  // From a, b, c, d the moves give b, c, d, a, then c, b, d, a and at last a, c, b, d. If just the
  // last move of `a` were passed on, the move of `b` to place 1 would be counted in a, b, c, d and
  // change nothing, and the other device would end with a, b, c, d.
  office.do(() => {
    // `a` moves twice, and the move of `b` in between has counted its place by it.
    moveInLists('a', 3);
    moveInLists('b', 1);
    moveInLists('a', 0);
    addToLists('office');
  });
  laptop.do(() => addToLists('laptop'));
  await syncAll();
  expect(lists(laptop)).toEqual(lists(office));
});

test('what was sorted before the first sync arrives in its order', async () => {
  office.do(() => {
    // Puts the installation back to the state before its first sync, so that these records count
    // as there already. The hosts are then sorted from a, b, c, d to c, a, b, d and on to c, a, d,
    // b. `sorted` is taken before the sync, because the office's own order must not change by
    // sending it either.
    requireHandle('store').set('cloud.sync.initialized', 0);
    for (const id of ['a', 'b', 'c', 'd']) addToLists(id);
    commandTree.addGroup('', 'daily', 'folder');
    change('b', { proxyType: 2, jumpId: 'd' });
    moveInLists('c', 0);
    moveInLists('d', 2);
  });
  const sorted = lists(office);
  await syncAll();
  expect(lists(laptop)).toEqual(sorted);
  expect(lists(office)).toEqual(sorted);
});

test.each([
  ['after an update', false],
  ['after a return to it and another update', true],
])('lists that an earlier version has sorted stay so, and go on alike %s', async (_, isReturn) => {
  for (const id of ['a', 'b', 'c', 'd']) office.do(() => addToLists(id));
  await syncAll();
  const isOrder = eq(CloudSyncNote.kind, 'order');
  const notes = [office, laptop].map((one) =>
    one.do(() => requireHandle('dataSource').select().from(CloudSyncNote).where(isOrder).all()),
  );
  office.do(() => moveInLists('d', 0));
  await syncAll();
  const sorted = lists(office);
  // Imitates what an earlier version leaves behind. Without notes of the kind `order` the device
  // has lists but no record of how they came about. With the notes from before the move of `d`, it
  // has a record that is out of date. In both cases `keepOrder` has to go by the lists that are
  // shown: d, a, b, c, to which `e` is added at the end.
  for (const [at, one] of [office, laptop].entries()) {
    one.do(() => {
      const database = requireHandle('dataSource');
      database.delete(CloudSyncNote).where(isOrder).run();
      if (isReturn)
        database
          .insert(CloudSyncNote)
          .values(notes[at] ?? [])
          .run();
      keepOrder(new SyncHistory(requireHandle('store')));
    });
  }
  office.do(() => addToLists('e'));
  await syncAll();
  expect(lists(laptop)[0]).toEqual([...(sorted[0] ?? []), 'e']);
  office.do(() => moveInLists('a', 3));
  laptop.do(() => moveInLists('d', 2));
  await syncAll();
  expect(lists(laptop)).toEqual(lists(office));
});

test('a place among the records of two accounts is the right one where there is only one of them', async () => {
  for (const id of ['a', 'b']) office.do(() => addToLists(id));
  // Only the office sends here, and the laptop doesn't pull before it signs out, so the laptop has
  // no records of the first account. The office keeps them and shows the records of both accounts
  // in one list.
  await office.push();
  office.signOut();
  laptop.signOut();
  await office.signIn('bob');
  await laptop.signIn('bob');
  for (const id of ['c', 'd', 'e']) office.do(() => addToLists(id));
  // The office shows a, b, c, d, e and moves `e` to place 2, right behind `b`. In the second
  // account's own list c, d, e that is place 0, so the laptop must show e, c, d. The other way
  // round, the laptop moves `d` to its place 0, and at the office it lands behind the two foreign
  // records: a, b, d, e, c.
  office.do(() => moveInLists('e', 2));
  await syncAll();
  expect(lists(laptop)[0]).toEqual(['e', 'c', 'd']);
  laptop.do(() => moveInLists('d', 0));
  await syncAll();
  expect(lists(office)[0]).toEqual(['a', 'b', 'd', 'e', 'c']);
  for (const [at, list] of lists(office).entries()) expect(list.slice(2)).toEqual(lists(laptop)[at]);
});

test('a host arrives though the group and the proxy that it began with are gone again', async () => {
  office.do(() => {
    addGroup(null, 'trial', 'g');
    addProxy({ name: 'p', host: 'proxy', port: 1080, protocol: 2, user: '', pass: '' }, 'p');
    addHost(server('one', { groupId: 'g', proxyType: 1, proxyId: 'p' }), 'a');
    addHost(server('two', { groupId: 'g' }), 'b');
    // `a` leaves the group before it is deleted and survives; `b` is still in it and goes with it.
    // Since nothing has been sent so far, the laptop hears of `a` when its first group and proxy
    // no longer exist, and it must neither refuse the host nor wait for them.
    moveHost('a', null, 0);
    deleteGroup('g');
    deleteProxy('p');
  });
  await syncAll();
  expect(hosts(office)).toEqual(['a=one null 0']);
  expect(hosts(laptop)).toEqual(hosts(office));
});

test('hosts keep the login of a credential that was changed and deleted before the next sync', async () => {
  const login = (pass: string) => ({
    ...{ name: 'shared', auType: 0, user: 'admin', pass },
    ...{ privateKey: '', passphrase: '' },
  });
  office.do(() => {
    addCredential(login('old'), 'c');
    addHost(server('one', { auType: 2, credentialId: 'c' }), 'a');
  });
  await syncAll();
  // Deleting a credential writes its login into the hosts that use it, which turns `auType` from 2
  // to 0. The laptop still knows the password `old` at that time, so the changed one has to reach
  // it although the credential is gone by then.
  office.do(() => {
    updateCredential('c', login('new'));
    deleteCredential('c');
  });
  await syncAll();
  for (const one of [office, laptop]) {
    expect(one.do(() => getHost('a'))).toMatchObject({ auType: 0, user: 'admin', pass: 'new' });
  }
});

test.each([
  ['first', true],
  ['last', false],
])(
  'a shared login is deleted, and what others have changed of it and its hosts stays (they sync %s)',
  async (_, isFirst) => {
    const login = (pass: string) => ({
      ...{ name: 'shared', auType: 0, user: 'admin', pass },
      ...{ privateKey: '', passphrase: '' },
    });
    const home = new Installation();
    try {
      await home.signIn();
      office.do(() => {
        for (const id of ['c', 'd']) addCredential(login(id), id);
        for (const id of ['moved', 'own login']) addHost(server(id, { auType: 2, credentialId: 'c' }), id);
        addHost(server('user'), 'user');
      });
      await syncAll();
      await home.pull();
      // The office deletes both logins while the others go on using them: `moved` gets a new
      // address, `own login` drops the shared login for its own, `d` gets a new password, and
      // `home` lets another host use `d`. None of these may be undone by the deletion, and `d` has
      // to exist in the end with its changed password.
      office.do(() => {
        for (const id of ['c', 'd']) deleteCredential(id);
      });
      laptop.do(() => {
        change('moved', { host: 'new' });
        change('own login', { host: 'newer', auType: 0, pass: 'mine' });
        updateCredential('d', login('changed'));
      });
      home.do(() => change('user', { auType: 2, credentialId: 'd' }));
      if (isFirst) await laptop.push();
      await office.push();
      await home.push();
      // `syncAll` doesn't include the third device. It needs a second round because what `home`
      // sends at the end of the first one may lead to new changes by the other two, which it must
      // get as well.
      for (let round = 0; round < 2; round++) {
        await syncAll();
        await home.pull();
        await home.push();
      }
      for (const one of [office, laptop, home]) {
        expect(one.do(() => getHost('moved'))).toMatchObject({ host: 'new' });
        expect(one.do(() => getHost('own login'))).toMatchObject({ host: 'newer', auType: 0, pass: 'mine' });
        expect(one.do(listCredentials).find(({ id }) => id === 'd')).toMatchObject({ pass: 'changed' });
      }
    } finally {
      home.close();
    }
  },
);

test.each([false, true])(
  'what a host has come to need meanwhile outlives its deletion elsewhere, and so does a new shared password (first: %s)',
  async (isFirst) => {
    const login = (pass: string) => ({
      ...{ name: 'shared', auType: 0, user: 'admin', pass },
      ...{ privateKey: '', passphrase: '' },
    });
    office.do(() => {
      addCredential(login('old'), 'c');
      addCredential(login('needed'), 'd');
      addProxy({ name: 'p', host: 'proxy', port: 1080, protocol: 2, user: '', pass: '' }, 'p');
      addHost(server('jump'), 'j');
      addHost(server('one', { auType: 2, credentialId: 'c' }), 'a');
      addHost(server('two', { proxyType: 2, jumpId: 'j' }), 'b');
    });
    for (const id of ['by login', 'by proxy', 'by jump host']) office.do(() => addHost(server(id), id));
    await syncAll();
    office.do(() => {
      for (const id of ['c', 'd']) deleteCredential(id);
      deleteProxy('p');
      deleteHost('j');
    });
    // While the office deletes the logins, the proxy and the jump host, three hosts here begin to
    // use `d`, `p` and `j`. Those have to come back. Login `c` gets just a new password and no new
    // user, so whether it remains depends on who sends first, but host `a` ends with the new
    // password in its own fields either way.
    laptop.do(() => {
      updateCredential('c', login('new'));
      change('by login', { auType: 2, credentialId: 'd' });
      change('by proxy', { proxyType: 1, proxyId: 'p' });
      change('by jump host', { proxyType: 2, jumpId: 'j' });
    });
    if (isFirst) await laptop.push();
    await syncAll();
    for (const one of [office, laptop]) {
      expect(one.do(() => getHost('a'))).toMatchObject({ auType: 0, pass: 'new' });
      expect(one.do(() => getHost('by login'))).toMatchObject({ auType: 2, credentialId: 'd' });
      expect(one.do(() => getHost('by proxy'))).toMatchObject({ proxyType: 1, proxyId: 'p' });
      // A change that is made after the deletion keeps the login, since a host elsewhere may have come to use
      // it.
      expect(one.do(() => listCredentials().map(({ pass }) => pass)).toSorted()).toEqual(
        isFirst ? ['needed'] : ['needed', 'new'],
      );
      expect(one.do(listProxies)).toMatchObject([{ id: 'p' }]);
      expect(one.do(() => getHost('j'))).toMatchObject({ host: 'jump' });
    }

    // A jump host that is deleted together with its uses in sight stays deleted.
    office.do(() => deleteHost('j'));
    await syncAll();
    expect(hosts(office).some((host) => host.startsWith('j='))).toBe(false);
    expect(hosts(laptop)).toEqual(hosts(office));
  },
);

test.each([
  ['at once', undefined],
  ['after a sync that was broken off at its end', 0],
  ['after one that had noted each step', 2000],
])(
  'what two machines had saved alike before they were signed in is there once, and where secrets differ, twice: %s',
  async (_, stepMs) => {
    // Both machines get the same records under different ids, and the references between them use
    // those ids too. So a host can be recognized as the same one only if its group, proxy, login
    // and jump host are matched first. Two hosts are meant to stay apart: `other` has a different
    // password on each machine, and `own` has the machine's name as its address.
    const fill = (machine: string, pass: string) => () => {
      const id = (name: string) => `${machine} ${name}`;
      addGroup(null, 'customers', id('outer'));
      addGroup(id('outer'), 'north', id('inner'));
      addProxy({ name: 'p', host: 'proxy', port: 1080, protocol: 2, user: '', pass: '' }, id('proxy'));
      const login = { auType: 0, user: 'admin', pass: 'shared', privateKey: '', passphrase: '' };
      addCredential({ name: 'shared', ...login }, id('login'));
      addHost(server('jump', { groupId: id('outer') }), id('jump'));
      const shared = { auType: 2, credentialId: id('login') };
      addHost(
        server('web', { ...shared, groupId: id('inner'), proxyType: 2, jumpId: id('jump') }),
        id('web'),
      );
      addHost(server('db', { groupId: id('inner'), proxyType: 1, proxyId: id('proxy') }), id('db'));
      addHost(server('other', { pass }), id('other'));
      addHost(server(machine, { groupId: id('inner'), proxyType: 1, proxyId: id('proxy') }), id('own'));
      commandTree.addGroup('', 'daily', id('folder'));
      addCommand({ name: 'list', value: 'ls', groupId: id('folder') }, id('command'));
      const provider = addProvider({ vendor: 'deepseek', apiKey: 'key' }, id('provider'));
      selectModels(provider.id, [{ model: 'deepseek-flash' }]);
    };
    const home = new Installation();
    try {
      office.do(fill('office', 'one'));
      home.do(fill('home', 'two'));
      await office.push();
      await home.signIn();
      const finish = vi.spyOn(Merge.prototype, 'finish');
      if (stepMs !== undefined) {
        // The step decides how much is committed before the failure in `finish`. At 0 the clock
        // stands still and the changes share one transaction. At 2000 each look at the clock finds
        // two seconds gone, so the sync commits on its way and the next one has to go on from a
        // half-finished merge.
        let now = performance.now();
        const clock = vi.spyOn(performance, 'now').mockImplementation(() => (now += stepMs));
        finish.mockImplementationOnce(() => {
          throw new Error('broken off');
        });
        expect(await home.pull()).toBe(false);
        clock.mockRestore();
      }
      await home.pull();
      await home.push();
      await syncAll();
      const named = (one: Installation) =>
        one.do(() => {
          const rows = requireHandle('dataSource').select().from(Terminal).orderBy(Terminal.id).all();
          return rows.map(({ id, groupId, credentialId, proxyId, jumpId }) =>
            [id, groupId, credentialId, proxyId, jumpId].filter((name) => name && name !== '0').join(', '),
          );
        });
      // The office has sent first, so its ids stay. `home web` has become `office web`, while
      // `home other` and `home own` are still there. `home own` now names the group and the proxy
      // of the office, since its own ones have been merged away.
      expect(named(home)).toEqual([
        'home other',
        'home own, office inner, office proxy',
        'office db, office inner, office proxy',
        'office jump, office outer',
        'office other',
        'office own, office inner, office proxy',
        'office web, office inner, office login, office jump',
      ]);
      for (const one of [office, laptop]) expect(named(one)).toEqual(named(home));
      // An open tab still uses the host's first id.
      expect(home.do(() => getHost('home web'))).toMatchObject({
        id: 'office web',
        credentialId: 'office login',
      });
      for (const one of [office, home]) {
        expect(one.do(() => commandTree.listRecords())).toMatchObject([{ groupId: 'office folder' }]);
        expect(one.do(listProxies)).toHaveLength(1);
        const providers = one.do(listProviders).filter(({ vendor }) => vendor === 'deepseek');
        expect(providers).toMatchObject([{ id: 'office provider', models: [{ model: 'deepseek-flash' }] }]);
      }
    } finally {
      home.close();
    }
  },
);

test('a jump host that is deleted after a change, by whoever had kept it, comes back changed to those who need it', async () => {
  const home = new Installation();
  try {
    await home.signIn();
    office.do(() => {
      for (const id of ['old', 'b', 'c']) addHost(server(id), id);
    });
    await syncAll();
    await home.pull();
    office.do(() => {
      change('old', { host: 'new' });
      change('c', { proxyType: 2, jumpId: 'old' });
    });
    laptop.do(() => change('b', { proxyType: 2, jumpId: 'old' }));
    home.do(() => deleteHost('old'));
    await home.push();
    // The deletion arrives while `c` uses the host here, so the office keeps it, together with its
    // new address. Then the office frees `c` and deletes the host itself. The laptop's `b` still
    // needs it, and must get it back with the address `new`, which the laptop hadn't seen when it
    // chose the host.
    await office.pull();
    office.do(() => {
      change('c', { proxyType: 0, jumpId: '' });
      deleteHost('old');
    });
    await syncAll();
    await home.pull();
    for (const one of [office, laptop, home])
      expect(one.do(() => getHost('old'))).toMatchObject({ host: 'new' });
  } finally {
    home.close();
  }
});

test('a login that a server still needs comes back, though the sync that had deleted it was broken off', async () => {
  office.do(() => {
    const login = { auType: 0, user: 'admin', pass: 'shared', privateKey: '', passphrase: '' };
    addCredential({ name: 'shared', ...login }, 'c');
    addHost(server('old', { auType: 2, credentialId: 'c' }), 'a');
  });
  await syncAll();
  office.do(() => deleteCredential('c'));
  await office.push();
  laptop.do(() => change('a', { host: 'new' }));
  // Each change takes longer than the one before, and so gets a transaction of its own.
  let now = 1;
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => (now *= 2));
  vi.spyOn(Merge.prototype, 'finish').mockImplementationOnce(() => {
    throw new Error('broken off');
  });
  await laptop.push();
  clock.mockRestore();
  await syncAll();
  for (const one of [office, laptop]) {
    expect(one.do(() => getHost('a'))).toMatchObject({ host: 'new', credentialId: 'c' });
    expect(one.do(listCredentials)).toMatchObject([{ id: 'c', pass: 'shared' }]);
  }
  // After a new sign-in an account is recognized by its last change, here the one that has brought the login
  // back.
  const sent = service.changesOf('ada').length;
  // `SyncHistory.leave` sets the position to 0, so the account has to be found again by its last
  // change. If that failed, the devices could take their own records for new ones and send them
  // again; the unchanged number of changes in the cloud rules that out.
  for (const one of [office, laptop]) {
    one.signOut();
    await one.signIn();
  }
  await syncAll();
  expect(service.changesOf('ada')).toHaveLength(sent);
});

test('an address passes from one host to another, and another device may have saved a server with another password', async () => {
  // In the end `a` has the address `newer` and `b` has `old`, but on the way both have been at
  // `old` in turn. The laptop's `c` has that address too, with another password. An address alone
  // therefore mustn't make two hosts one, and three hosts have to remain.
  office.do(() => {
    addHost(server('old'), 'a');
    updateHost('a', server('new'));
    addHost(server('old'), 'b');
    updateHost('a', server('newer'));
  });
  laptop.do(() => addHost(server('old', { pass: 'other' }), 'c'));
  await syncAll();
  expect(hosts(office)).toEqual(['a=newer null 0', 'b=old null 0', 'c=old null 0']);
  expect(hosts(laptop)).toEqual(hosts(office));
});

test('a host that has left its group before that was deleted goes on elsewhere, however often it moves', async () => {
  office.do(() => {
    addGroup(null, 'old', 'g');
    addGroup(null, 'new', 'n');
    addHost(server('one', { groupId: 'g' }), 'a');
    addHost(server('two', { groupId: 'g' }), 'b');
  });
  await syncAll();
  // On the laptop `a` still stands in `g` when these changes arrive. If it got just the last place
  // of `a`, the deletion of the group could take the host with it before the move to `n`. So the
  // first move, out of the group, has to take effect before the deletion.
  office.do(() => {
    moveHost('a', null, 0);
    deleteGroup('g');
    moveHost('a', 'n', 0);
  });
  await syncAll();
  expect(hosts(office)).toEqual(['a=one n 0']);
  expect(hosts(laptop)).toEqual(hosts(office));
});

test('what one device puts into a group outlives its deletion on another', async () => {
  office.do(() => {
    addGroup(null, 'old', 'g');
    addHost(server('known', { groupId: 'g' }), 'a');
    addHost(server('moved'), 'b');
  });
  await syncAll();
  // The deletion takes `a` along, which nobody has touched since. The laptop has meanwhile put a
  // new host and an old one into the same group. Both survive and go to the top, because the group
  // itself stays deleted.
  office.do(() => deleteGroup('g'));
  laptop.do(() => {
    addHost(server('new', { groupId: 'g' }), 'c');
    moveHost('b', 'g', 0);
  });
  await syncAll();
  expect(hosts(office)).toEqual(['b=moved null 0', 'c=new null 0']);
  expect(hosts(laptop)).toEqual(hosts(office));
});

test.each([
  ['a', 'b'],
  ['b', 'a'],
])('two devices that put one group into the other end with the same tree (%s first)', async (one, other) => {
  const trees = (place: Installation) =>
    place.do(() => {
      const database = requireHandle('dataSource');
      return [TermGroup, CommandGroup].map((groups) =>
        database
          .select()
          .from(groups)
          .orderBy(groups.id)
          .all()
          .map(({ id, parentId }) => `${id}<${parentId || ''}`),
      );
    });
  office.do(() => {
    for (const id of ['a', 'b', 'inside b']) {
      addGroup(id === 'inside b' ? 'b' : null, id, id);
      commandTree.addGroup(id === 'inside b' ? 'command b' : '', id, `command ${id}`);
    }
  });
  await syncAll();
  // Each move is fine on its own device, but both together would make a ring of `a` and `b` that
  // hangs from no root. The expected tree is the same whichever device makes which move: `a` at
  // the top, `b` in it, and `inside b` still in `b`.
  const intoOther = (id: string, parent: string) => () => {
    moveGroup(id, parent, 0);
    commandTree.move(`command ${id}`, 'group', `command ${parent}`, 1);
  };
  office.do(intoOther(one, other));
  laptop.do(intoOther(other, one));
  await syncAll();
  const [hostGroups = [], commandGroups = []] = trees(office);
  expect(trees(laptop)).toEqual([hostGroups, commandGroups]);
  expect(hostGroups).toEqual(['a<', 'b<a', 'inside b<b']);
  expect(commandGroups).toEqual(['command a<', 'command b<command a', 'command inside b<command b']);
});

test('a push right after signing in again brings nothing old back', async () => {
  office.save('a', '1');
  office.save('a', '2');
  await office.push();
  office.signOut();
  // The values 1 and 2 are in the cloud already, and this one is made while nobody is signed in.
  // The push after the sign-in has to send it without first putting one of the older values in its
  // place.
  office.save('a', 'signed out');
  await office.signIn();
  await office.push();
  await laptop.pull();
  expect([office.commands(), laptop.commands()]).toEqual([['a=signed out'], ['a=signed out']]);
});

test('what was deleted before a sign-in stays deleted, though the first sync after it is broken off', async () => {
  for (let id = 10; id < 40; id++) office.save(`${id}`, 'ls');
  await office.push();
  office.do(() => deleteCommand('10'));
  await syncAll();
  await laptop.signIn('bob');
  await laptop.pull();
  await laptop.signIn('ada');
  // The whole history comes once more, as when records have changed accounts.
  laptop.do(() => forgetLeft());
  const end = vi.spyOn(Merge.prototype, 'finish').mockImplementationOnce(() => {
    throw new Error('broken off');
  });
  expect(await laptop.pull()).toBe(false);
  end.mockRestore();
  await syncAll();
  expect(laptop.commands()).toEqual(office.commands());
});

test('whoever has lost the database gets the newest of all, though the first sync after it is broken off', async () => {
  const empty = laptop.copyDatabase();
  for (let id = 10; id < 40; id++) office.save(`${id}`, 'ls');
  await office.push();
  office.save('10', 'newest');
  await syncAll();
  // The settings still hold the position reached, while the database is back at its beginning.
  // `SyncHistory.position` takes the lower of the two, so the history is read again. The value
  // `newest` must win over the first one of command 10, and the edit of 11 made after the failure
  // must not be taken for something old.
  laptop.restoreDatabase(empty);
  const end = vi.spyOn(Merge.prototype, 'finish').mockImplementationOnce(() => {
    throw new Error('broken off');
  });
  expect(await laptop.pull()).toBe(false);
  end.mockRestore();
  laptop.save('11', 'changed since');
  await syncAll();
  expect(laptop.commands()).toEqual(office.commands());
  expect(laptop.commands().slice(0, 2)).toEqual(['10=newest', '11=changed since']);
});

test('a transaction that SQLite ends in the middle of a sync, as on a full disk, loses nothing', async () => {
  for (let id = 10; id < 30; id++) office.save(`${id}`, 'ls');
  await office.push();
  const { $client } = laptop.do(() => requireHandle('dataSource'));
  // `RAISE(ROLLBACK)` ends the whole transaction and not just the insert, so the commands before
  // 15 are undone as well. If the position went on regardless, those commands would not be asked
  // for again. The pull after the trigger is dropped has to bring them all.
  $client.exec(`CREATE TRIGGER full BEFORE INSERT ON commands WHEN NEW.id = '15'
    BEGIN SELECT RAISE(ROLLBACK, 'full'); END`);
  // With the clock stopped, all changes go into one transaction, however slow the machine is.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(0);
  expect(await laptop.pull()).toBe(false);
  clock.mockRestore();
  $client.exec('DROP TRIGGER full');
  await laptop.pull();
  expect(laptop.commands()).toEqual(office.commands());
});

test('a sync that outlives its account takes nothing over and leaves the next one its beginning', async () => {
  laptop.save('a', '1');
  await laptop.push();
  // The account is signed out while its request is under way, and the service still answers as
  // usual. The reply belongs to an account that is no longer signed in, so its commands must not
  // be saved. The position has to remain 0, or the next account would miss the beginning of its
  // history.
  service.fault = (path) => {
    if (path === '/cloud/sync/pull') office.signOut();
    return undefined;
  };
  expect(await office.pull()).toBe(false);
  expect([office.commands(), office.position()]).toEqual([[], 0]);
});

test('what an earlier version passed over comes after the update, and nothing else changes', async () => {
  const proxy = { name: 'p', host: 'proxy', port: 1080, protocol: 2, user: '', pass: '' };
  office.do(() => addProxy(proxy, 'proxy'));
  office.save('a', 'first');
  await syncAll();
  laptop.save('a', 'changed here');
  laptop.do(() => {
    // The row is deleted past `deleteProxy`, so that the deletion isn't sent as a change and the
    // proxy just looks as if it had never been taken over. The shorter list of tables makes
    // `requireTables` start the history again. The unsent value of `a` has to outlast that second
    // reading.
    requireHandle('dataSource').delete(SavedProxy).run();
    requireHandle('store').set('cloud.sync.tables', ['config', 'command']);
  });
  await laptop.pull();
  expect(laptop.do(listProxies)).toMatchObject([{ id: 'proxy' }]);
  expect(laptop.commands()).toEqual(['a=changed here']);
  const requests = service.requests.length;
  await laptop.pull();
  // The account is recognized by now, and the position is that of the newest change, so nothing else is
  // asked.
  expect(service.requests.slice(requests)).toEqual(['/cloud/sync/pull']);
});
