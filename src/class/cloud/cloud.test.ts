import { readFileSync } from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { CloudService } from '../../../test/peers/cloud_service';
import { Installation } from '../../../test/peers/installation';
import { until } from '../../../test/peers/until';
import { buildSettings } from '../../common/build_settings';
import { common, requireHandle } from '../../common/common';
import { CloudSyncNote } from '../../entity/cloud_sync_note';
import { SyncStatus } from '../../types/cloud_account';
import { HostAuth } from '../../types/saved_host';
import { commandTree } from '../commands/command_tree';
import { addCommand, deleteCommand } from '../commands/commands';
import {
  addCredential,
  deleteCredential,
  getCredential,
  listCredentials,
  updateCredential,
} from '../hosts/credentials';
import { addGroup, deleteGroup } from '../hosts/groups';
import { addHost, deleteHost, getHost, moveHost, updateHost } from '../hosts/hosts';
import { listHostRows } from '../hosts/list';
import {
  getLockAccount,
  goOnWithoutSecrets,
  setLockPassword,
  setLockStatus,
  takeKeys,
} from '../lock_screen/lock_screen';
import { sharedCipher } from '../secrets/cipher';
import { writeSetting } from '../settings/app_settings';
import { tidySecrets } from '../settings/data_patch';
import { DEFAULT_SETTINGS } from '../settings/defaults';
import { countForeignRecords, takeForeignRecords } from './other_accounts';
import { requestCloud } from './request';
import { restoreChange } from './restore';
import { queueEverything } from './snapshot';
import { reportUsage } from './usage_report';

let service: CloudService;
const installations: Installation[] = [];

beforeEach(async () => {
  service = new CloudService();
  buildSettings.api = await service.listen();
});
afterEach(() => {
  for (const installation of installations.splice(0)) installation.close();
  service.close();
});

function newInstallation(): Installation {
  const installation = new Installation();
  installations.push(installation);
  return installation;
}

async function twoSignedIn(): Promise<[Installation, Installation]> {
  const pair: [Installation, Installation] = [newInstallation(), newInstallation()];
  for (const one of pair) await one.signIn();
  return pair;
}

const SERVER = {
  ...{ name: 'old', host: 'old', port: 22, osType: 0 },
  ...{ auType: 0, user: 'root', pass: 'secret', proxyType: 0 },
};

const insertion = (id: string) => ({
  TableName: 'command',
  ExtId: id,
  Action: 'insert',
  Value: JSON.stringify({ id, name: id, value: '1' }),
});

test('installations that push in the same minute miss nothing of each other', async () => {
  const [office, laptop] = await twoSignedIn();
  office.save('a', '1');
  laptop.save('b', '1');
  laptop.save('c', '1');
  let pushes = 0;
  service.fault = (path) => {
    // A third device's change lands between the laptop's two.
    if (path === '/cloud/sync/push' && ++pushes === 3) service.addChange('ada', insertion('d'));
    return undefined;
  };
  await office.push();
  expect((await laptop.push()).at(-1)).toMatchObject({ status: SyncStatus.success, done: 2, total: 2 });
  await office.pull();
  for (const one of [office, laptop]) {
    expect(one.commands()).toEqual(['a=1', 'b=1', 'c=1', 'd=1']);
    expect(one.position()).toBe(4);
    expect(one.waiting()).toBe(0);
  }
});

test('a sync that is asked for ahead of the first start takes along what is saved', async () => {
  const [office, laptop] = await twoSignedIn();
  office.do(() => requireHandle('store').set('cloud.sync.initialized', 0));
  office.save('a', '1');
  await office.push();
  await laptop.pull();
  expect(laptop.commands()).toEqual(['a=1']);
});

test('what a person changes while thousands of records are queued for the first time counts, too', async () => {
  const [office, laptop] = await twoSignedIn();
  office.do(() => {
    requireHandle('store').set('cloud.sync.initialized', 0);
    for (const id of ['first', 'second', 'third']) addHost({ ...SERVER, name: id, host: id }, id);
  });
  for (const id of ['a', 'b', 'c']) office.save(id, '1');
  let now = performance.now();
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => (now += 1000));
  const snapshot = office.do(queueEverything);
  expect(office.waiting()).toBe(1);
  office.save('a', 'changed');
  office.save('new', '1');
  office.do(() => {
    deleteCommand('b');
    deleteHost('third');
    addGroup(null, 'group', 'g');
    addCredential(
      { name: 'shared', user: 'root', auType: 0, pass: 'new', privateKey: '', passphrase: '' },
      'l',
    );
    const login = { auType: HostAuth.credential, credentialId: 'l' };
    updateHost('first', { ...SERVER, ...login, host: 'first', groupId: 'g' });
  });
  await snapshot;
  clock.mockRestore();
  await office.push();
  await laptop.pull();
  expect(laptop.commands()).toEqual(['a=changed', 'c=1', 'new=1']);
  const hosts = (one: Installation) =>
    one.do(() => listHostRows().map((host) => [host.host, host.group_id, host.credential_id]));
  expect(hosts(laptop)).toEqual(hosts(office));
  expect(hosts(laptop)).toContainEqual(['first', 'g', 'l']);
});

test('of two changes to one record the one that the cloud got last stands everywhere', async () => {
  const [office, laptop] = await twoSignedIn();
  office.save('a', '1');
  await office.push();
  await laptop.pull();
  office.save('a', 'office');
  laptop.save('a', 'laptop');
  await office.push();
  await laptop.push();
  await office.pull();
  expect([office.commands(), laptop.commands()]).toEqual([['a=laptop'], ['a=laptop']]);

  office.do(() => deleteCommand('a'));
  laptop.save('a', 'unsent');
  await office.push();
  await laptop.pull();
  expect([laptop.commands(), laptop.waiting()]).toEqual([[], 0]);
});

test('a push that breaks off neither loses newer changes nor brings older ones back', async () => {
  const [office, laptop] = await twoSignedIn();
  office.save('a', '1');
  office.save('b', '1');
  let pushes = 0;
  service.fault = (path) => (path === '/cloud/sync/push' && ++pushes === 2 ? 'cut' : undefined);
  expect((await office.push()).at(-1)).toMatchObject({ status: SyncStatus.error, done: 1, total: 2 });
  expect([office.waiting(), office.position()]).toEqual([1, 0]);

  office.save('a', 'newer');
  await office.pull();
  expect(office.commands()).toEqual(['a=newer', 'b=1']);
  await office.push();
  await laptop.pull();
  expect(laptop.commands()).toEqual(['a=newer', 'b=1']);
});

test('a change whose answer was lost doesn’t go out again over a newer one', async () => {
  const [office, laptop] = await twoSignedIn();
  office.save('a', '1');
  service.fault = (path) => (path === '/cloud/sync/push' ? 'lost' : undefined);
  await office.push();
  service.fault = () => undefined;
  await laptop.pull();
  laptop.save('a', 'newer');
  await laptop.push();
  await office.push();
  await laptop.pull();
  expect([office.commands(), laptop.commands()]).toEqual([['a=newer'], ['a=newer']]);
});

test.each<[string, (office: Installation) => unknown]>([
  [
    'to an earlier version',
    (office) =>
      office.do(() => requireHandle('dataSource').update(CloudSyncNote).set({ serverSeq: 0 }).run()),
  ],
  [
    'before another account was signed in',
    async (office) => {
      for (const account of ['bob', 'ada']) {
        await office.signIn(account);
        await office.pull();
      }
    },
  ],
])('a change whose answer was lost %s doesn’t go out again', async (_, goOn) => {
  const office = newInstallation();
  await office.signIn();
  office.save('a', '1');
  service.fault = (path) => (path === '/cloud/sync/push' ? 'lost' : undefined);
  await office.push();
  service.fault = () => undefined;
  office.save('a', '2');
  await goOn(office);
  await office.push();
  expect(service.changesOf('ada').map(({ Action }) => Action)).toEqual(['insert', 'update']);
});

test('an unsent edit outlives its own older value when the service hands its changes out in parts', async () => {
  const [office, laptop] = await twoSignedIn();
  service.changesAtOnce = 3;
  for (const id of ['a', 'b', 'c', 'd', 'e', 'f']) office.save(id, '1');
  service.fault = (path) =>
    path === '/cloud/sync/pull' && service.changesOf('ada').length > 0 ? 'cut' : undefined;
  await office.push();
  service.fault = () => undefined;
  office.save('f', 'edited');
  await office.pull();
  expect([office.commands().at(-1), office.waiting()]).toEqual(['f=edited', 1]);
  await office.push();
  await laptop.pull();
  expect(laptop.commands()).toEqual(office.commands());
});

test('a change that the service refuses holds up only what is about the same record', async () => {
  const [office, laptop] = await twoSignedIn();
  const refused = { id: 'g', asked: 0 };
  service.fault = (path, { extId }) => {
    if (path !== '/cloud/sync/push' || extId !== refused.id) return undefined;
    refused.asked += 1;
    return 'refuse';
  };
  office.do(() => {
    commandTree.addGroup('', 'group', 'g');
    addCommand({ name: 'inside', value: '1', groupId: 'g' }, 'inside');
    commandTree.updateGroup('g', 'renamed', '');
  });
  office.save('a', '1');
  for (let push = 0; push < 3; push++) {
    const end = (await office.push()).at(-1);
    expect(end).toMatchObject({ status: SyncStatus.error, message: '“renamed”未能同步：服务繁忙' });
  }
  expect([office.waiting(), refused.asked]).toEqual([3, 3]);
  expect(service.changesOf('ada').map(({ ExtId }) => ExtId)).toEqual(['a']);

  service.fault = () => undefined;
  await office.push();
  await laptop.pull();
  expect(laptop.do(() => commandTree.listRecords())).toMatchObject([
    { id: 'a' },
    { id: 'inside', groupId: 'g' },
  ]);
});

test('after a change of accounts the new one gets its updates, and learns nothing of old records until they are handed over', async () => {
  const [office, laptop] = [newInstallation(), newInstallation()];
  await office.signIn('ada');
  office.do(() => {
    addGroup(null, 'group', 'g');
    addHost({ ...SERVER, groupId: 'g' }, 'old');
  });
  for (const value of ['1', '2', '3', '4']) office.save('x', value);
  await office.push();
  office.signOut();

  await office.signIn('bob');
  await laptop.signIn('bob');
  laptop.save('b', '1');
  await laptop.push();
  await office.pull();
  laptop.save('b', '2');
  await laptop.push();
  await office.pull();
  expect(office.commands()).toEqual(['b=2', 'x=4']);

  const home = newInstallation();
  await home.signIn('ada');
  office.do(() => {
    updateHost('old', { ...SERVER, name: 'edited', groupId: 'g' });
    addHost({ ...SERVER, host: 'new', groupId: 'g' }, 'new');
  });
  await office.push();
  await laptop.pull();
  expect(laptop.do(listHostRows)).toEqual([]);
  expect(laptop.commands()).toEqual(['b=2']);

  await office.signIn('ada');
  office.save('x', 'back');
  await office.push();
  await home.pull();
  expect(home.do(() => getHost('old'))).toMatchObject({ name: 'edited', group: { id: 'g' } });
  expect(home.do(() => getHost('new'))).toMatchObject({ group: { id: 'g' } });
  expect(home.commands()).toEqual(['x=back']);

  await office.signIn('bob');
  // These are the group, both hosts and the command.
  expect(office.do(countForeignRecords)).toBe(4);
  await office.do(takeForeignRecords);
  await office.push();
  await laptop.pull();
  expect(laptop.do(() => getHost('old'))).toMatchObject({ name: 'edited', group: { id: 'g' } });
  expect([laptop.commands(), office.do(countForeignRecords)]).toEqual([['b=2', 'x=back'], 0]);
});

test('a record that two accounts have is with each as that one has it, also what is still to be sent', async () => {
  const [office, laptop] = await twoSignedIn();
  for (const id of ['a', 'b', 'c']) office.save(id, 'first');
  await office.push();
  await laptop.signIn('bob');
  await office.signIn('bob');
  await office.do(takeForeignRecords);
  await office.push();
  for (const id of ['b', 'c']) office.save(id, 'unsent');

  await office.signIn('ada');
  await office.pull();
  expect(office.commands()).toEqual(['a=first', 'b=first', 'c=first']);
  for (const id of ['a', 'b']) office.save(id, 'of ada');
  office.do(() => deleteCommand('c'));
  await office.push();

  await office.signIn('bob');
  for (const one of [office, laptop]) {
    await one.pull();
    await one.push();
    expect(one.commands()).toEqual(['a=first', 'b=unsent', 'c=unsent']);
  }
  await office.signIn('ada');
  await office.pull();
  expect(office.commands()).toEqual(['a=of ada', 'b=of ada']);
});

test('what one account deletes comes back whole with the other one that has it, sent or not', async () => {
  const [office, laptop] = await twoSignedIn();
  const holder = () => office.do(() => commandTree.listRecords().find(({ id }) => id === 'inside')?.groupId);
  office.do(() => commandTree.addGroup('', 'shared', 'f'));
  await office.push();
  await laptop.pull();
  await office.signIn('bob');
  await office.do(takeForeignRecords);
  office.do(() => addCommand({ name: 'inside', value: '1', groupId: 'f' }, 'inside'));
  await office.push();
  laptop.do(() => commandTree.deleteGroup('f'));
  await laptop.push();
  await office.signIn('ada');
  await office.pull();
  expect(holder()).toBeFalsy();
  await office.signIn('bob');
  await office.pull();
  expect(holder()).toBe('f');

  office.save('unsent', '1');
  await office.signIn('ada');
  await office.do(takeForeignRecords);
  await office.push();
  await laptop.pull();
  laptop.do(() => deleteCommand('unsent'));
  await laptop.push();
  await office.pull();
  expect(office.commands()).toEqual(['inside=1']);
  await office.signIn('bob');
  await office.push();
  await laptop.signIn('bob');
  await laptop.pull();
  for (const one of [office, laptop]) expect(one.commands()).toEqual(['inside=1', 'unsent=1']);
});

test('what an account has taken over, changed and deleted before its other devices had it leaves theirs alone', async () => {
  const [office, laptop] = await twoSignedIn();
  office.do(() => addHost(SERVER, 'h'));
  await office.push();
  await laptop.pull();
  for (const one of [office, laptop]) await one.signIn('bob');
  await office.do(takeForeignRecords);
  office.do(() => {
    updateHost('h', { ...SERVER, host: 'of bob' });
    deleteHost('h');
  });
  await office.push();
  await laptop.pull();
  expect(laptop.do(() => getHost('h').host)).toBe('old');
});

test('what is handed back after others have deleted it stays whole, though the cloud has had the same text before', async () => {
  const [office, laptop] = await twoSignedIn();
  office.do(() => commandTree.addGroup('', 'group', 'f'));
  await office.push();
  await laptop.pull();
  laptop.do(() => commandTree.deleteGroup('f'));
  await laptop.push();
  await office.signIn('bob');
  await office.do(takeForeignRecords);
  office.do(() => addCommand({ name: 'inside', value: '1', groupId: 'f' }, 'inside'));
  await office.signIn('ada');
  await office.do(takeForeignRecords);
  await office.push();
  await laptop.pull();
  for (const one of [office, laptop])
    expect(one.do(() => commandTree.listRecords())).toMatchObject([{ id: 'inside', groupId: 'f' }]);
});

test('what one account deletes or changes while the other one’s changes wait leaves those as they were made', async () => {
  const devices = [newInstallation(), newInstallation(), newInstallation()] as const;
  const [office, laptop, home] = devices;
  const pullAs = async (one: Installation, account: string) => {
    await one.signIn(account);
    await one.pull();
  };
  const login = (pass: string) => ({
    ...{ name: 'l', auType: 0, user: 'u' },
    pass,
    privateKey: '',
    passphrase: '',
  });
  const using = (credentialId: string) => ({ ...SERVER, auType: HostAuth.credential, credentialId });
  await office.signIn('ada');
  office.do(() => {
    for (const id of ['shared', 'spare', 'kept']) addCredential(login(id), id);
    addHost(using('spare'), 'h');
    commandTree.addGroup('', 'group', 'f');
  });
  await office.push();
  await pullAs(laptop, 'ada');
  await pullAs(home, 'ada');

  // On the home machine Bob takes over all records, and puts a command into the group. A password was changed
  // there before, for Ada.
  await home.signIn('bob');
  home.do(() => updateCredential('kept', login('newer')));
  await home.do(takeForeignRecords);
  home.do(() => addCommand({ name: 'inside', value: '1', groupId: 'f' }, 'inside'));
  office.do(() => deleteCredential('kept'));
  await office.push();
  await pullAs(home, 'ada');
  expect(home.do(() => getCredential('kept').pass)).toBe('newer');
  office.do(() => commandTree.deleteGroup('f'));
  await office.push();
  await home.pull();
  await home.signIn('bob');
  expect(home.do(() => commandTree.listRecords())).toMatchObject([{ id: 'inside', groupId: 'f' }]);

  // Another device of Bob's deletes a login that a server has come to use at home.
  await laptop.signIn('bob');
  await laptop.do(takeForeignRecords);
  laptop.do(() => deleteCredential('shared'));
  await laptop.push();
  home.do(() => addHost({ ...using('shared'), host: 'new' }, 'new'));
  await home.pull();
  await home.push();
  office.do(() => {
    updateCredential('shared', login('of ada'));
    addHost({ ...using('shared'), host: 'hers' }, 'hers');
  });
  await pullAs(office, 'bob');
  expect(office.do(() => getCredential('shared').pass)).toBe('shared');

  // Ada's deletion waits while Bob's servers bring the login back.
  await pullAs(laptop, 'ada');
  laptop.do(() => deleteCredential('spare'));
  await pullAs(laptop, 'bob');
  expect(laptop.do(() => getHost('h').credentialId)).toBe('spare');
  await pullAs(laptop, 'ada');
  await laptop.push();
  await pullAs(office, 'ada');
  for (const one of [laptop, office]) {
    expect(one.do(() => getHost('h'))).toMatchObject({ auType: HostAuth.password, pass: 'spare' });
    expect(one.do(() => listCredentials().map(({ id }) => id))).not.toContain('spare');
  }
});

test.each([
  ['that device', 0],
  ['another one', 2],
] as const)(
  'what is dragged into a group of another account goes to the top elsewhere, until %s hands the group over',
  async (_, by) => {
    const devices = [newInstallation(), newInstallation(), newInstallation()] as const;
    const [office, laptop, home] = devices;
    const pullAs = async (one: Installation, account: string) => {
      await one.signIn(account);
      await one.pull();
    };
    const AT_TOP = [undefined, undefined];
    const places = () =>
      devices.map((one) =>
        one.do(() => [getHost('h').group?.id, commandTree.listRecords()[0]?.groupId || undefined]),
      );
    await office.signIn('bob');
    office.do(() => {
      addGroup(null, 'servers', 'g');
      commandTree.addGroup('', 'commands', 'f');
    });
    await office.push();
    await office.signIn('ada');
    office.do(() => addHost(SERVER, 'h'));
    office.save('x', '1');
    await office.push();
    // The laptop gets the groups before the records that were dragged into them, the home machine after them.
    await pullAs(laptop, 'bob');
    await pullAs(laptop, 'ada');
    await pullAs(home, 'ada');

    home.do(() => updateHost('h', { ...SERVER, name: 'edited' }));
    await home.push();
    office.do(() => {
      moveHost('h', 'g', 0);
      commandTree.move('x', 'command', 'f', 1);
    });
    await office.push();
    await laptop.pull();
    await home.pull();
    await pullAs(home, 'bob');
    expect(places()).toEqual([['g', 'f'], AT_TOP, AT_TOP]);

    await devices[by].signIn('ada');
    await devices[by].do(takeForeignRecords);
    await devices[by].push();
    await pullAs(office, 'ada');
    await office.push();
    await laptop.pull();
    await pullAs(home, 'ada');
    expect(places()).toEqual(devices.map(() => ['g', 'f']));
  },
);

test('a database from a copy gets all that is newer, though another account has been signed in since', async () => {
  const [office, laptop] = await twoSignedIn();
  laptop.save('a', '1');
  await laptop.push();
  await office.pull();
  const copy = office.copyDatabase();
  laptop.save('a', '2');
  await laptop.push();
  await office.pull();
  await office.signIn('bob');
  office.signOut();
  office.restoreDatabase(copy);
  await office.signIn('ada');
  await office.pull();
  expect(office.commands()).toEqual(['a=2']);
});

test.each([
  ['a new mail address', { phone: '', mail: 'ada@example.org' }, { phone: '', mail: 'ada@example.com' }],
  ['neither a number nor an address', { phone: '', mail: '' }, { phone: '', mail: '' }],
])(
  'an account is known by what it holds: with %s it gets what waits for it, and another one nothing',
  async (_, renamed, before) => {
    const [office, laptop] = [newInstallation(), newInstallation()];
    const inCloud = (account: string) => JSON.stringify(service.changesOf(account));
    service.people.set('ada', before);
    service.people.set('bob', { phone: '', mail: '' });
    for (const one of [office, laptop]) await one.signIn('ada');
    office.do(() => addHost(SERVER, 'h'));
    await office.push();
    await laptop.pull();
    office.do(() => updateHost('h', { ...SERVER, pass: 'rotated' }));

    service.fault = (path) => (path === '/cloud/sync/pull' ? 'cut' : undefined);
    await expect(office.signIn('bob')).rejects.toThrow('无法连接云服务');
    service.fault = () => undefined;
    await office.signIn('bob');
    office.save('of bob', '1');
    await office.push();
    expect(inCloud('bob')).not.toContain('rotated');
    expect(office.do(countForeignRecords)).toBe(1);
    office.signOut();

    service.people.set('ada', renamed);
    await office.signIn('ada');
    expect(office.do(countForeignRecords)).toBe(1);
    await office.push();
    await laptop.pull();
    for (const one of [office, laptop]) expect(one.do(() => getHost('h').pass)).toBe('rotated');
    expect(inCloud('ada')).not.toContain('of bob');
  },
);

test('an account that was deleted and made anew gets all records once more, and the newest of several devices stands', async () => {
  const devices = [newInstallation(), newInstallation(), newInstallation()] as const;
  const [old, office, laptop] = devices;
  const password = (one: Installation) => one.do(() => getHost('h').pass);
  for (const one of devices) await one.signIn();
  old.do(() => {
    addHost(SERVER, 'h');
    addGroup(null, 'group', 'g');
    addHost({ ...SERVER, host: 'other', groupId: 'g' }, 'inside');
  });
  old.save('a', '1');
  await old.push();
  old.do(() => updateHost('h', { ...SERVER, pass: 'older' }));
  await old.push();
  await office.pull();
  office.do(() => updateHost('h', { ...SERVER, pass: 'newest' }));
  await office.push();
  await laptop.pull();
  await office.signIn('bob');
  office.save('of bob', '1');
  old.do(() => deleteGroup('g'));

  service.deleteAccount('ada');
  // The device that was off for long syncs first. On the one where the password was changed, nobody signs in
  // again.
  for (const one of [old, laptop, old]) {
    await one.pull();
    if (!(await one.account.isSignedIn())) await one.signIn();
    await one.pull();
    await one.push();
  }
  const home = newInstallation();
  await home.signIn();
  await home.pull();
  for (const one of [old, laptop, home]) {
    expect([password(one), one.commands()]).toEqual(['newest', ['a=1']]);
    expect(one.do(() => getHost('inside').group?.id)).toBe('g');
  }
  await office.push();
  expect(service.changesOf('bob').map(({ ExtId }) => ExtId)).toEqual(['of bob']);
});

test('whoever has forgotten the passphrase gets all secrets back from the cloud, and hears of what was never there', async () => {
  const [office, laptop] = await twoSignedIn();
  const save = (host: string, fields = {}) => ({ ...SERVER, name: host, host, ...fields });
  office.do(() => {
    addHost(save('web', { remark: 'rack 4' }), 'web');
    for (const id of ['db', 'old']) addHost(save(id), id);
  });
  office.save('a', 'ls');
  await office.push();
  office.do(() => {
    updateHost('web', save('web', { pass: 'rotated', remark: 'rack 4' }));
    updateHost('db', save('db', { name: 'renamed' }));
    deleteHost('old');
    const key = { auType: HostAuth.privateKey, pass: '', privateKey: 'lost', passphrase: 'lost' };
    addHost(save('new', key), 'new');
    updateHost('new', save('new', { ...key, remark: 'lost' }));
  });

  await office.do(getLockAccount);
  await office.do(() => setLockPassword('forgotten'));
  await office.do(() => setLockStatus(1, 'forgotten'));
  office.do(takeKeys);
  await office.do(goOnWithoutSecrets);
  office.restart();
  expect(office.do(() => getHost('web').pass)).toBe('');

  await office.signIn();
  await office.pull();
  const { status, message } = (await office.push()).at(-1) ?? {};
  expect([status, message?.split('\n')]).toEqual([
    SyncStatus.error,
    ['“new”的密码无法读取，暂不同步。请重新输入密码。', '“web”有未同步的修改已无法读取，请重新修改。'],
  ]);
  await laptop.pull();
  for (const one of [office, laptop]) {
    expect(one.do(() => getHost('web'))).toMatchObject({ pass: 'secret', remark: 'rack 4' });
    expect(one.do(() => getHost('db'))).toMatchObject({ pass: 'secret', name: 'renamed' });
    expect(one.do(() => listHostRows().map(({ id }) => id))).not.toContain('old');
    expect(one.commands()).toEqual(['a=ls']);
  }

  office.do(() => updateHost('new', save('new', { pass: 'typed again' })));
  expect((await office.push()).at(-1)).toMatchObject({ status: SyncStatus.success });
  await laptop.pull();
  expect(laptop.do(() => getHost('new').pass)).toBe('typed again');
});

test('what has not been sent goes to the account that it was made for, and to no other', async () => {
  const office = newInstallation();
  const sent = (account: string) =>
    service.changesOf(account).map(({ ExtId, Action }) => `${Action} ${ExtId}`);
  office.save('before', '1');
  await office.signIn('ada');
  office.save('a', 'a password');
  office.signOut();
  office.save('b', 'signed out');
  await office.signIn('bob');
  expect((await office.push()).at(-1)).toMatchObject({ status: SyncStatus.none });
  office.save('a', 'a new password');
  office.save('c', '1');
  await office.push();
  expect(sent('bob')).toEqual(['insert c']);

  await office.signIn('ada');
  await office.push();
  expect(sent('ada')).toEqual(['insert before', 'insert a', 'insert b', 'update a']);

  // Another person signs in while a request waits for its answer, which says that its token has expired.
  office.save('d', '1');
  service.fault = async (path) => {
    if (path !== '/cloud/sync/push') return undefined;
    service.fault = () => undefined;
    service.expireTokens();
    await office.signIn('bob');
    return undefined;
  };
  await office.push();
  expect(sent('bob')).not.toContain('insert d');
});

test('a login that a server of another account uses can’t be deleted, and its password never gets there', async () => {
  const office = newInstallation();
  await office.signIn('ada');
  const login = { auType: HostAuth.password, user: 'root', pass: 'of ada', privateKey: '', passphrase: '' };
  office.do(() => addCredential({ name: 'shared', ...login }, 'c'));
  await office.signIn('bob');
  office.do(() => {
    addHost(SERVER, 'h');
    updateHost('h', { ...SERVER, auType: HostAuth.credential, credentialId: 'c' });
    expect(() => deleteCredential('c')).toThrow(SERVER.name);
    updateHost('h', SERVER);
    deleteCredential('c');
  });
  await office.push();
  expect(service.changesOf('bob').map(({ ExtId }) => ExtId)).toContain('h');
  expect(JSON.stringify(service.changesOf('bob'))).not.toContain('of ada');
});

test('an answer that takes long is waited for as long as it goes on arriving', async () => {
  let answer: ServerResponse | undefined;
  const server = createServer((_request, response) => {
    answer = response;
    response.write('{"code":1000,');
  });
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  buildSettings.api = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const turns = async () => {
    for (let turn = 0; turn < 200; turn++) await new Promise((next) => setImmediate(next));
  };
  try {
    const reply = requestCloud({ path: '/' });
    while (!answer) await turns();
    for (const part of ['"message":"",', '"data":', '1}']) {
      await turns();
      vi.advanceTimersByTime(20_000);
      answer.write(part);
    }
    answer.end();
    expect(await reply).toMatchObject({ data: 1 });

    const silent = requestCloud({ path: '/' });
    silent.catch(() => {});
    await turns();
    vi.advanceTimersByTime(31_000);
    await expect(silent).rejects.toThrow('云服务没有响应');
  } finally {
    vi.useRealTimers();
    server.closeAllConnections();
    server.close();
  }
});

test('what a person changes while signed out survives the replay after the next sign-in', async () => {
  const [office, laptop] = await twoSignedIn();
  office.save('a', '1');
  office.save('a', '2');
  await office.push();
  office.signOut();
  office.save('a', 'signed out');
  expect((await office.push()).at(-1)).toMatchObject({
    status: SyncStatus.authorizationFailed,
    message: '请先登录',
  });
  laptop.save('b', 'meanwhile');
  await laptop.push();

  await office.signIn();
  await office.pull();
  expect(office.commands()).toEqual(['a=signed out', 'b=meanwhile']);
  await office.push();
  await laptop.pull();
  expect(laptop.commands()).toEqual(['a=signed out', 'b=meanwhile']);
});

test('a change that cannot be applied holds nothing up and may not reach protected settings', async () => {
  const [office] = await twoSignedIn();
  const config = (id: string, value: unknown) =>
    service.addChange('ada', {
      TableName: 'config',
      ExtId: id,
      Action: 'config',
      Value: JSON.stringify({ id, value }),
    });
  service.addChange('ada', { TableName: 'command', ExtId: 'x', Action: 'insert', Value: '{damaged' });
  config('app.agent.permissionMode', 'full_access');
  config('app', {});
  config('installId', 'stolen');
  config('app.ui.theme', 'dark');
  config('app.ui.language', 42);
  config('app.agent.history', []);
  config('app.agent.history.maxConversations', 3);
  config('app.system.autoLaunch', 1);
  service.addChange('ada', { TableName: 'from the future', ExtId: 'y', Action: 'insert', Value: '{}' });
  expect(await office.pull()).toBe(true);
  expect(office.events.filter((event) => event.status === SyncStatus.error)).toHaveLength(1);
  office.do(() => {
    const store = requireHandle('store');
    expect(store.get('installId')).toBe('');
    const { app } = DEFAULT_SETTINGS;
    expect(store.get('app')).toEqual({ ...app, ui: { ...app.ui, theme: 'dark' } });
  });
  expect(office.position()).toBe(10);
});

test('a mistake of the program is no refusal: what it hit was not applied', () => {
  newInstallation().do(() => {
    const deletion = { TableName: 'command', ExtId: 'a', Action: 'delete', Value: '{"id":"a"}' };
    // The deletion of a record that doesn't exist is no error.
    restoreChange(deletion);
    common.dataSource = null;
    expect(() => restoreChange(deletion)).toThrow('dataSource is not open yet');
  });
});

test('an expired token is renewed once for all who wait, and only a clear “signed out” ends the sign-in', async () => {
  const office = newInstallation();
  await office.signIn();
  service.expireTokens();
  service.requests.length = 0;
  const read = () => office.account.read('/api/getUserInfo');
  expect(await Promise.all([read(), read()])).toMatchObject([
    { mail: 'ada@example.com' },
    { mail: 'ada@example.com' },
  ]);
  expect(service.requests.filter((path) => path === '/oauth/refreshToken')).toHaveLength(1);
  const stored = JSON.stringify(office.do(() => requireHandle('store').get('cloud')));
  expect(stored).not.toContain(await office.account.accessToken());

  for (const fault of ['cut', 'refuse'] as const) {
    service.fault = (path) => (path === '/oauth/refreshToken' ? fault : 'unauthorized');
    await expect(read()).rejects.toThrow(fault === 'refuse' ? '服务繁忙' : '无法连接云服务');
    service.fault = () => undefined;
    expect(await read()).toMatchObject({ mail: 'ada@example.com' });
  }
  expect(office.account.hasEnded()).toBe(false);

  service.fault = () => 'unauthorized';
  await expect(read()).rejects.toMatchObject({ code: 1004 });
  expect([await office.account.isSignedIn(), office.account.hasEnded()]).toEqual([false, true]);
  await expect(office.signIn('wrong')).rejects.toThrow();
});

test('use is reported once a calendar day', async () => {
  const office = newInstallation();
  await office.do(reportUsage);
  await office.do(reportUsage);
  expect(service.reports).toHaveLength(1);
});

test('while the automatic sync is on, news is asked for after each start, and a change goes out within a minute, soon again after a failure', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'performance'] });
  const office = newInstallation();
  await office.signIn();
  office.do(() => requireHandle('store').set('cloud.sync.enabled', 1));
  const timer = office.startTimer();
  const result = () => office.do(() => requireHandle('store').get('cloud.sync.result'));
  try {
    vi.advanceTimersByTime(60_000);
    await until(() => expect(result()).toMatchObject({ status: SyncStatus.none }));
    const store = office.do(() => requireHandle('store'));
    const full = vi.spyOn(store, 'set').mockImplementation(() => {
      throw new Error('no space left');
    });
    office.save('b', '1');
    vi.advanceTimersByTime(30_000);
    await until(() => expect(full).toHaveBeenCalled());
    full.mockRestore();
    vi.advanceTimersByTime(60_000);
    await until(() => expect(service.changesOf('ada')).toMatchObject([{ ExtId: 'b' }]));
    service.fault = (path) => (path === '/cloud/sync/push' ? 'refuse' : undefined);
    office.save('a', '1');
    vi.advanceTimersByTime(60_000);
    await until(() =>
      expect(result()).toMatchObject({ status: SyncStatus.error, message: '“a”未能同步：服务繁忙' }),
    );
    service.fault = () => undefined;
    vi.advanceTimersByTime(60_000);
    await until(() => expect(result()).toMatchObject({ status: SyncStatus.success }));
    expect(service.changesOf('ada')).toMatchObject([{ ExtId: 'b' }, { ExtId: 'a' }]);
  } finally {
    timer.stop();
    vi.useRealTimers();
  }
});

test('however often the machine has slept, news that can’t be had when it wakes is asked for again within a minute', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'performance', 'Date'] });
  const office = newInstallation();
  await office.signIn();
  office.do(() => requireHandle('store').set('cloud.sync.enabled', 1));
  const timer = office.startTimer();
  let pulls = 0;
  const count = (path: string) => {
    if (path === '/cloud/sync/pull') pulls += 1;
    return undefined;
  };
  const result = () => office.do(() => requireHandle('store').get('cloud.sync.result'));
  const wake = async () => {
    const before = pulls;
    vi.setSystemTime(Date.now() + 8 * 3_600_000);
    const wokenAt = Date.now();
    vi.advanceTimersByTime(30_000);
    await until(() => expect(pulls).toBeGreaterThan(before));
    // The next sync begins only after the end of this one.
    await until(() => expect(result()).toMatchObject({ at: expect.toSatisfy((at) => at > wokenAt) }));
  };
  try {
    service.fault = count;
    for (let night = 0; night < 5; night++) await wake();
    service.fault = (path) => count(path) ?? 'refuse';
    await wake();
    expect(result()).toMatchObject({ status: SyncStatus.error });
    const before = pulls;
    vi.advanceTimersByTime(60_000);
    await until(() => expect(pulls).toBeGreaterThan(before));
  } finally {
    timer.stop();
    vi.useRealTimers();
  }
});

test('a command that an earlier release has sent as ciphertext, since it can’t read it, arrives readable', async () => {
  const laptop = newInstallation();
  await laptop.signIn();
  const Value = JSON.stringify({ id: 'a', name: 'renamed', value: sharedCipher.encrypt('ls'), groupId: '' });
  service.addChange('ada', { TableName: 'command', ExtId: 'a', Action: 'insert', Value });
  await laptop.pull();
  expect(laptop.commands()).toEqual(['a=ls']);
});

test('a password that can’t be read outlasts a rename, and no device takes it for an empty one', async () => {
  const [office, laptop] = await twoSignedIn();
  office.do(() => addHost(SERVER, 'h'));
  await office.push();
  await laptop.pull();
  const client = office.do(() => requireHandle('dataSource').$client);
  const damaged = `${'ab'.repeat(16)}:${'cd'.repeat(16)}`;
  client.prepare('UPDATE terminals SET pass = ?').run(damaged);
  const rename = (pass: string) => office.do(() => updateHost('h', { ...SERVER, name: 'new', pass }));
  const there = () => {
    const { name, pass } = laptop.do(() => getHost('h'));
    return `${name} ${pass}`;
  };

  rename('');
  expect(client.prepare('SELECT name, pass FROM terminals').get()).toEqual({ name: 'new', pass: damaged });
  expect((await office.push()).at(-1)).toMatchObject({ status: SyncStatus.error });
  await laptop.pull();
  expect(there()).toBe('old secret');

  rename('typed again');
  await office.push();
  await laptop.pull();
  expect(there()).toBe('new typed again');
});

test('nothing that was sent stays in the file, nor what earlier releases have left of it', async () => {
  const [office] = await twoSignedIn();
  office.do(() => addHost(SERVER, 'h'));
  await office.push();
  const { $client } = office.do(() => requireHandle('dataSource'));
  const sent = () => $client.prepare('SELECT synced, value FROM cloud_sync').raw().all();
  expect(sent()).toEqual([[1, '']]);

  const old = 'abadcafe'.repeat(1000);
  $client.pragma('secure_delete = OFF');
  $client.prepare('UPDATE cloud_sync SET value = ?').run(old);
  $client.prepare(`INSERT INTO cloud_sync (id, value) VALUES ('deleted', ?)`).run(old);
  $client.exec(`DELETE FROM cloud_sync WHERE id = 'deleted'`);
  $client.pragma('user_version = 18');
  expect(readFileSync($client.name).includes(old.slice(0, 2000))).toBe(true);
  await office.do(tidySecrets);
  expect(sent()).toEqual([[1, '']]);
  expect(readFileSync($client.name).includes(old.slice(0, 64))).toBe(false);
});

test('settings travel by their own names, and how much history a device keeps stays its own', async () => {
  const [office, laptop] = await twoSignedIn();
  office.do(() => {
    writeSetting('app.ui.language', 'en-US');
    writeSetting('app.agent.history.maxConversations', 3);
  });
  await office.push();
  expect(service.changesOf('ada')).toMatchObject([{ ExtId: 'app.ui.language' }]);
  await laptop.pull();
  expect(laptop.do(() => requireHandle('store').get('app.ui.language'))).toBe('en-US');
});
