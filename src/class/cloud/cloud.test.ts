import { afterEach, beforeEach, expect, test } from 'vitest';
import { CloudService } from '../../../test/peers/cloud_service';
import { Installation } from '../../../test/peers/installation';
import { buildSettings } from '../../common/build_settings';
import { common, requireHandle } from '../../common/common';
import { SyncStatus } from '../../types/cloud_account';
import { deleteCommand } from '../commands/commands';
import { writeSetting } from '../settings/app_settings';
import { restoreChange } from './restore';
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
  expect((await office.push()).at(-1)).toMatchObject({ status: SyncStatus.error, done: 2, total: 2 });
  expect([office.waiting(), office.position()]).toEqual([2, 0]);

  office.save('a', 'newer');
  await office.pull();
  expect(office.commands()).toEqual(['a=newer', 'b=1']);
  await office.push();
  await laptop.pull();
  expect(laptop.commands()).toEqual(['a=newer', 'b=1']);
});

test('what a person changes while signed out survives the replay after the next sign-in', async () => {
  const [office, laptop] = await twoSignedIn();
  office.save('a', '1');
  office.save('a', '2');
  await office.push();
  office.signOut();
  office.save('a', 'signed out');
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
  service.addChange('ada', { TableName: 'from the future', ExtId: 'y', Action: 'insert', Value: '{}' });
  expect(await office.pull()).toBe(true);
  expect(office.events.filter((event) => event.status === SyncStatus.error)).toHaveLength(1);
  office.do(() => {
    const store = requireHandle('store');
    expect(store.get('app.ui.theme')).toBe('dark');
    expect(store.get('app.agent.permissionMode')).toBe('confirm');
    expect(store.get('installId')).toBe('');
  });
  expect(office.position()).toBe(6);
});

test('a mistake of the program is no refusal: what it hit was not applied', () => {
  newInstallation().do(() => {
    const deletion = { TableName: 'command', ExtId: 'a', Action: 'delete', Value: '{"id":"a"}' };
    // Nothing to delete is fine.
    restoreChange(deletion);
    common.dataSource = null;
    expect(() => restoreChange(deletion)).toThrow('dataSource is not open yet');
  });
});

test('an expired token is renewed once for all who wait, and a refused renewal signs out', async () => {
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

  service.fault = (path) => (path === '/oauth/refreshToken' ? 'cut' : 'unauthorized');
  await expect(read()).rejects.toMatchObject({ message: '请先登录', code: 1004 });
  service.fault = () => undefined;
  expect(await read()).toMatchObject({ mail: 'ada@example.com' });

  service.fault = () => 'unauthorized';
  await expect(read()).rejects.toMatchObject({ code: 1004 });
  expect(await office.account.isSignedIn()).toBe(false);
  await expect(office.signIn('wrong')).rejects.toThrow();
});

test('use is reported once a calendar day', async () => {
  const office = newInstallation();
  await office.do(reportUsage);
  await office.do(reportUsage);
  expect(service.reports).toHaveLength(1);
});

test('settings travel by their own names', async () => {
  const [office, laptop] = await twoSignedIn();
  office.do(() => writeSetting('app.ui.language', 'en-US'));
  await office.push();
  await laptop.pull();
  expect(laptop.do(() => requireHandle('store').get('app.ui.language'))).toBe('en-US');
});
