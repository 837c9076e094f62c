/*
 * Runs the panel services against a test panel that really answers on this machine, and compares
 * what they return with what was saved and what the panel was asked. The handles, the shell and
 * the panel are made anew before each test and shared through module variables. A test that
 * replaces one of them assigns the variable again, so that the cleanup closes the current one.
 * Setting an entry of the panel's answers lets a test act in the middle of a request, which is how
 * changes that happen during the wait for the network are produced.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { startPanel, type TestPanel } from '../../../test/peers/panel';
import { agreeing } from '../../../test/peers/person';
import { startSocksProxy } from '../../../test/peers/proxies';
import { RecordingShell } from '../../../test/peers/recording_shell';
import { until } from '../../../test/peers/until';
import { common, requireHandle } from '../../common/common';
import { Panel as SavedPanel } from '../../entity/panel';
import { Panel, PanelGroup } from '../../services/panel';
import { Proxy as Proxies } from '../../services/proxy';
import type { PanelFields } from '../../types/panel';
import { insertRow } from '../database/rows';
import { dismiss, openNotices, trust } from '../trust/notices';

let data: Handles;
let shell: RecordingShell;
let panel: TestPanel;
beforeEach(async () => {
  data = openHandles();
  shell = new RecordingShell({ userData: data.userData });
  common.shell = shell;
  panel = await startPanel();
});
afterEach(async () => {
  await panel.close();
  data.close();
});

/**
 * No url is given, so the address is taken from the key. The key is read at each call, since the
 * panel is another one in each test.
 */
const fields = (more: Partial<PanelFields> = {}): PanelFields => ({
  title: 'one',
  secretKey: panel.key,
  groupId: '',
  proxyId: '',
  ...more,
});
/**
 * A connection key is the address and the token, joined by "|" and written in Base64.
 */
const keyOf = (text: string) => Buffer.from(text).toString('base64');
/**
 * Comparing this count before and after a call shows whether the panel was asked to bind in
 * between.
 */
const binds = () => panel.asked.filter(([endpoint]) => endpoint === 'bind').length;
const read = async (id: string) => {
  const found = await Panel.get(id);
  if (!found.ok) throw new Error(found.error);
  return found.data;
};

test('only a panel that can be bound is saved, and each address once', async () => {
  // The cases follow the order of the checks. An address in the fields doesn't make up for one
  // that the key lacks. The last token has 40 letters, enough for the 32 bytes that the cipher
  // needs, so only the panel itself can refuse it.
  const refused: [Partial<PanelFields>, string][] = [
    [{ title: '' }, '请输入面板名称'],
    [{ secretKey: '' }, '请输入面板密钥'],
    [{ groupId: 'none' }, '此分组已不存在'],
    [{ proxyId: 'none' }, '此代理已不存在'],
    [{ secretKey: keyOf('a|b|c') }, '这不是面板的连接密钥，请从面板重新复制'],
    [{ secretKey: keyOf('|token'), url: panel.url }, '密钥中没有面板地址，请从面板重新复制'],
    [{ secretKey: keyOf(`${panel.url}|`) }, '密钥不完整，请从面板重新复制'],
    [{ secretKey: keyOf(`${panel.url}|${'x'.repeat(40)}`) }, '密钥无效'],
  ];
  for (const [change, error] of refused) expect(await Panel.add(fields(change))).toMatchObject({ error });
  expect(await Panel.list()).toMatchObject({ data: { panels: [], total: 0 } });

  // A line break after every 20 characters imitates a key copied from a mail. White space is
  // removed before the key is sent and saved.
  const broken = panel.key.replace(/.{20}/g, '$&\n');
  expect(await Panel.parseSecretKey(broken)).toMatchObject({ data: panel.url });
  expect(await Panel.add(fields({ secretKey: broken }), 'one')).toMatchObject({ ok: true });
  const before = binds();
  expect(await Panel.add(fields())).toMatchObject({ error: '面板已存在' });
  // The address is looked up before the panel is asked, so a duplicate costs no request.
  expect(binds()).toBe(before);
  expect(await read('one')).toMatchObject({ url: panel.url, token: panel.token, sort: 1 });
  expect(await read('one')).not.toHaveProperty('certificate');
  // The table is read with plain SQL, since the service gives the token back in readable form, as
  // the check above shows.
  const stored = requireHandle('dataSource')
    .$client.prepare('SELECT secret_key, token FROM panels')
    .raw()
    .all();
  expect(stored.join()).not.toContain(panel.token);
  expect(data.queued()).toEqual([]);
});

test('other records can be saved while a panel is being bound, whatever becomes of it', async () => {
  // The group is added while the panel still owes its answer. If a transaction were open during
  // that wait, the refusal could undo the group as well.
  panel.answers.bind = async () => {
    await PanelGroup.add('meanwhile');
    return { code: 1, message: '拒绝' };
  };
  expect(await Panel.add(fields())).toMatchObject({ error: '拒绝' });
  expect(await PanelGroup.list()).toMatchObject({ data: [{ name: 'meanwhile', sort: 1 }] });
  // The group exists at the first check and is gone when the panel has answered. Only the second
  // check, inside the transaction that saves, can notice this.
  panel.answers.bind = () => void PanelGroup.delete('group');
  await PanelGroup.add('group', 'group');
  expect(await Panel.add(fields({ groupId: 'group' }))).toMatchObject({ error: '此分组已不存在' });
});

test('only a new key changes how a panel is reached', async () => {
  await Panel.add(fields(), 'one');
  const other = await startPanel();
  // The key is unchanged, so the new title is saved and the url in the fields is ignored.
  await Panel.update('one', fields({ title: 'renamed', url: other.url }));
  expect(await read('one')).toMatchObject({ title: 'renamed', url: panel.url });
  await Panel.update('one', fields({ secretKey: other.key }));
  expect(await read('one')).toMatchObject({ url: other.url, token: other.token });
  await other.close();
  // Binding fails before the transaction begins, so not even the new title is saved.
  const dead = fields({ title: 'dead', secretKey: keyOf(`${other.url}|${'x'.repeat(40)}`) });
  expect(await Panel.update('one', dead)).toMatchObject({ code: 'PANEL_REQUEST_FAILED' });
  expect(await read('one')).toMatchObject({ title: 'one', token: other.token });
});

test('a group takes its panels with it, and what was being asked of them ends', async () => {
  await PanelGroup.add('office', 'office');
  expect(await PanelGroup.add('office')).toMatchObject({ error: '已有同名分组' });
  await Panel.add(fields({ groupId: 'office' }), 'one');
  // A panel that doesn't know this machine is normally bound by the question that reaches it. Here
  // its group is deleted during the question, so no bind may follow.
  panel.isBound = false;
  const before = binds();
  panel.answers.tmpUrl = async () => void (await PanelGroup.delete('office'));
  expect(await Panel.open('one')).toMatchObject({ ok: false, error: expect.stringContaining('已取消') });
  expect(binds()).toBe(before);
  expect(await Panel.get('one')).toMatchObject({ error: '此面板已不存在' });
});

test('a list has pages, and is searched by title and address', async () => {
  // The rows are inserted directly, so no panel has to answer at these addresses.
  for (const id of ['1', '2', '3'])
    insertRow(requireHandle('dataSource'), SavedPanel, {
      id,
      title: `panel ${id}`,
      url: `https://host${id}`,
    });
  const found = async (...query: Parameters<typeof Panel.list>) => {
    const list = await Panel.list(...query);
    return list.ok ? [list.data.panels.map(({ id }) => id).join(), list.data.total] : list.error;
  };
  // Page 2 with 2 panels a page skips (2 - 1) * 2 = 2 rows and holds the third, while the total
  // still counts all 3.
  expect(await found('', 2, 2)).toEqual(['3', 3]);
  expect(await found('', 1, 10, 'PANEL 2')).toEqual(['2', 1]);
  expect(await found('', 1, 10, 'host3')).toEqual(['3', 1]);
  // With LIKE, "_" would match the space in "panel 2" and find it.
  expect(await found('', 1, 10, 'panel_2')).toEqual(['', 0]);
  expect(await found('none')).toEqual(['', 0]);
});

test('a file carries panels with all that they use to another installation, which binds them anew', async () => {
  const proxy = await startSocksProxy({ login: { username: 'u', password: 'secret' } });
  await Proxies.add('proxy', proxy.host, proxy.port, 2, 'u', 'secret', 'proxy');
  await PanelGroup.add('office', 'office');
  await Panel.add(fields({ groupId: 'office', proxyId: 'proxy' }), 'one');
  const saved = await read('one');
  const file = join(data.userData, 'panels.json');
  shell.answers.savePath = file;
  expect(await Panel.exportFile()).toMatchObject({ ok: true });
  const document = JSON.parse(readFileSync(file, 'utf8'));
  expect(Object.keys(document)).toEqual(['proxies', 'groups', 'panels']);
  // The certificate isn't exported, since the other installation binds the panel itself. The place
  // in the list isn't either; it follows from the order in the file.
  expect(Object.keys(document.panels[0]).sort().join()).toBe('groupId,id,proxyId,secretKey,title,token,url');

  // The new handles start without the saved records, as another installation would.
  data.close();
  data = openHandles();
  common.shell = shell;
  const { id, secretKey, groupId } = document.panels[0];
  const quick = await startPanel();
  // Names such as secret_key and proxyId are mixed on purpose, since an import has to understand
  // both spellings.
  document.panels = [
    { title: 'dead', secret_key: keyOf(`http://127.0.0.1:1|${'x'.repeat(40)}`) },
    { id, title: 'one', secret_key: secretKey, group_id: groupId, proxyId: 'proxy' },
    // Another panel's id must not cost that one its key.
    { id, title: 'quick', secret_key: quick.key },
  ];
  // The panel "one" answers only after "quick", which comes later in the file.
  panel.answers.bind = () => vi.waitUntil(() => quick.isBound).then(() => {});
  const copy = join(data.userData, 'copy.json');
  writeFileSync(copy, JSON.stringify(document));
  shell.answers.chosenFiles = [copy];
  expect(await Panel.importFile()).toMatchObject({
    data: [
      { title: 'dead', status: false, message: '无法连接面板，请检查网络和面板地址' },
      { title: 'one', status: true, message: '' },
      { title: 'quick', status: true, message: '' },
    ],
  });
  // Each save waits for its turn in the file, and the id is checked only then. So "one" gets it
  // although "quick" was bound first, and "quick" gets a new one.
  expect(await Panel.list()).toMatchObject({ data: { panels: [{ id, title: 'one' }, { title: 'quick' }] } });
  await Promise.all([quick.close(), proxy.close()]);
  // The times belong to the new row. The rest has to match, the place too: it is counted within
  // the group, so it is 1 again.
  const { createdTime: _, updatedTime: __, ...same } = saved;
  expect(await read('one')).toMatchObject(same);
  expect(await PanelGroup.get('office')).toMatchObject({ data: { name: 'office' } });
});

test('a certificate that has changed takes a person to accept it', async () => {
  const own = await startPanel({ secure: true });
  // This isn't awaited yet, since it can't finish before the notice is answered.
  const adding = Panel.add(fields({ secretKey: own.key }), 'one');
  await until(() => expect(openNotices()).toMatchObject([{ offered: { fingerprint: own.certificate } }]));
  expect(own.asked).toEqual([]);
  trust(openNotices()[0]?.id ?? '');
  expect(await adding).toMatchObject({ ok: true });
  await own.close();
  // Port and token stay the same, so the certificate alone tells this panel from the one before.
  const other = await startPanel({ secure: true, port: Number(new URL(own.url).port), token: own.token });
  const changed = { code: 'PANEL_CERTIFICATE_CHANGED' };
  expect(await Panel.rebind('one')).toMatchObject(changed);
  expect(await Panel.open('one')).toMatchObject(changed);
  expect(other.asked).toEqual([]);
  const refused = Panel.rebind('one', true);
  // As long as no notice is open, expect.fail throws and the step is tried again.
  await until(() => dismiss(openNotices()[0]?.id ?? expect.fail()));
  expect(await refused).toMatchObject(changed);
  expect(other.asked).toEqual([]);
  expect(await agreeing(Panel.rebind('one', true))).toMatchObject({ ok: true });
  // The accepted certificate was remembered, so an ordinary rebind raises no question.
  expect(await Panel.rebind('one')).toMatchObject({ ok: true });
  await other.close();
});

test('a panel that was installed anew takes the place of the one before, and is bound once it can be reached', async () => {
  await Panel.add(fields(), 'one');
  const { port } = new URL(panel.url);
  // With the panel closed, addInstalled can succeed only if it doesn't wait for an answer.
  await panel.close();
  const other = { secretKey: keyOf(`${panel.url}|${'x'.repeat(40)}`), title: 'again' };
  expect(await Panel.addInstalled(fields(other))).toMatchObject({ ok: true });
  // The row is found by url and proxy, so its id stays and the total remains 1.
  expect(await Panel.list()).toMatchObject({ data: { panels: [{ id: 'one', ...other }], total: 1 } });
  panel = await startPanel({ port: Number(port), token: 'x'.repeat(40) });
  await Panel.startSyncLoads(['one']);
  // The first question reaches a panel that doesn't know this machine yet, so the client binds it
  // and then asks again.
  await until(() =>
    expect(panel.asked.map(([endpoint]) => endpoint)).toEqual(['sysloads', 'bind', 'sysloads']),
  );
  await Panel.stopSyncLoads();
});
