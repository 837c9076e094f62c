/*
 * Drives the panel and console services from the outside, with test peers in place of the page,
 * the panel server, the proxies and the person who agrees. Before a test, new data handles, a page
 * and a running panel are made, and that panel is saved under the id 'one'. A test then opens
 * consoles through the services and looks at the views which the page's shell has recorded. The
 * road of a console is tried by calling the `dial` option of its view directly, as a page in that
 * console would.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { PageDocument } from '../../../test/peers/page_document';
import { startPanel, type TestPanel } from '../../../test/peers/panel';
import { agreeing } from '../../../test/peers/person';
import { startHttpProxy, startSocksProxy } from '../../../test/peers/proxies';
import { Panel, PanelWindow } from '../../services/panel';
import { Proxy as Proxies } from '../../services/proxy';

/**
 * The places differ in `x` alone, so 60 and 70 tell which bounds a view was given.
 */
const bounds = (x: number) => ({ x, y: 40, width: 800, height: 600 });

let data: Handles;
let page: PageDocument;
let panel: TestPanel;
// The page needs the data folder, and saving the panel needs its key, so the order matters.
beforeEach(async () => {
  data = openHandles();
  page = new PageDocument(data.userData);
  panel = await startPanel();
  await Panel.add({ title: 'one', secretKey: panel.key, groupId: '', proxyId: '' }, 'one');
});
afterEach(async () => {
  page.close();
  await panel.close();
  data.close();
});

const views = () => page.shell.windows[0]?.views ?? [];
/**
 * Throws the service's own error text, so that a failed opening isn't mistaken for a wrong
 * expectation later on.
 */
const open = async () => {
  const opened = await Panel.open('one', bounds(60));
  if (!opened.ok) throw new Error(opened.error);
  return opened.data;
};

test('a panel that has forgotten this machine is opened all the same, one without a login path is not', async () => {
  await panel.close();
  panel = await startPanel({ secure: true });
  await agreeing(Panel.update('one', { title: 'one', secretKey: panel.key, groupId: '', proxyId: '' }));
  panel.isBound = false;
  // The update has asked the panel too, and those questions mustn't count below.
  panel.asked.length = 0;
  const { url } = await open();
  // The first request for a login is refused, so the client binds this machine and asks again.
  expect(panel.asked.map(([endpoint]) => endpoint)).toEqual(['tmpUrl', 'bind', 'tmpUrl']);
  expect(url).toMatch(`${panel.url}/enter/`);
  expect(views()).toMatchObject([{ options: { address: url, bounds: bounds(60) } }]);
  // The answer is appended to the panel's address, so without a leading slash it could change the
  // host or port instead of naming a path. It is refused before a console is made, which is why
  // the count of views stays at one.
  panel.answers.tmpUrl = () => ({ code: 1000, data: 'elsewhere.example' });
  expect(await Panel.open('one')).toMatchObject({
    error: '面板登录地址无效',
    code: 'PANEL_INVALID_RESPONSE',
  });
  expect(views()).toHaveLength(1);
});

test('one console is on screen at a time, where the page last said', async () => {
  // The second opening starts when the first has ended, so the order of the views matches that of
  // the keys.
  const [one, two] = [await open(), await open()];
  const [first, second] = views();
  // The consoles aren't shown by themselves, since the person may be elsewhere by now.
  expect([first?.calls, second?.calls]).toEqual([[], []]);
  await PanelWindow.show(one.key);
  await PanelWindow.show(two.key);
  expect(first?.calls.at(-1)).toEqual(['hide']);
  // Showing the visible console again and hiding one that isn't visible both change nothing, so
  // the second view has exactly two calls.
  await PanelWindow.show(two.key);
  await PanelWindow.hide(one.key);
  expect(second?.calls).toEqual([['setBounds', bounds(60)], ['show']]);
  await PanelWindow.hide(two.key);
  // The bounds are kept even though the call is refused, and the next console to be shown gets
  // them.
  expect(await PanelWindow.setBounds(bounds(70))).toMatchObject({ error: '没有活动的面板' });
  await PanelWindow.show(one.key);
  expect(first?.calls.slice(-2)).toEqual([['setBounds', bounds(70)], ['show']]);
  await PanelWindow.destroy(one.key);
  expect(await PanelWindow.show(one.key)).toMatchObject({ error: '视图不存在' });
});

test('an open console refuses another certificate until the person trusts it', async () => {
  const secure = await startPanel({ secure: true });
  await agreeing(Panel.add({ title: 'two', secretKey: secure.key, groupId: '', proxyId: '' }, 'two'));
  await Panel.open('two');
  await secure.close();
  const target = { host: '127.0.0.1', port: Number(new URL(secure.url).port), isSecure: true };
  // The port and token are the same as before, so the certificate is what tells the renewed panel
  // from the old one.
  const renewed = await startPanel({ secure: true, port: target.port, token: secure.token });
  const dial = () => views()[0]?.options.dial(target);
  await expect(dial()).rejects.toThrow('证书不受信任');
  // The open console asks for the known certificate at each secure connection, so the new one
  // counts without opening the console again.
  await agreeing(Panel.rebind('two', true));
  (await dial())?.destroy();
  await Panel.delete('two');
  await renewed.close();
  const stranger = await startPanel({ secure: true, port: target.port });
  // With the panel deleted there is no saved certificate, and the one known at opening takes its
  // place. Without that, a certificate of whatever kind would do for the panel's own host.
  await expect(dial()).rejects.toThrow('证书不受信任');
  await stranger.close();
});

test('a panel that only its proxy can reach is added and opened, whatever words the proxy says yes in', async () => {
  // Only the proxy can resolve this name, so a direct connection would fail.
  const host = 'panel.inside';
  const { port } = new URL(panel.url);
  const proxy = await startHttpProxy({ answer: 'HTTP/1.1 200 OK\r\n\r\n', names: { [host]: '127.0.0.1' } });
  await Proxies.add('proxy', '127.0.0.1', proxy.port, 0, '', '', 'proxy');
  const inside = { title: 'two', secretKey: panel.key, url: `http://${host}:${port}`, groupId: '' };
  expect(await Panel.add({ ...inside, proxyId: 'proxy' }, 'two')).toMatchObject({ ok: true });
  expect(await Panel.open('two')).toMatchObject({ ok: true });
  (await views()[0]?.options.dial({ host, port: Number(port), isSecure: false }))?.destroy();
  // Adding, opening and dialling make three connections in all. The proxy gets the name rather
  // than an address, since resolving it is left to the proxy.
  expect(proxy.targets).toEqual(Array(3).fill(`${host}:${port}`));
  await proxy.close();
});

test('whatever it is called, a service of this machine is out of reach of a console, through a proxy here too', async () => {
  const bystander = await startPanel();
  const port = Number(new URL(bystander.url).port);
  const name = 'any.example.com';
  const proxy = await startSocksProxy({ names: { [name]: '127.0.0.1' } });
  await Proxies.add('proxy', 'localhost', proxy.port, 2, '', '', 'proxy');
  await Panel.update('one', { title: 'one', secretKey: panel.key, groupId: '', proxyId: 'proxy' });
  await open();
  // Opening the console went through the proxy as well, so its record is emptied first.
  proxy.targets.length = 0;
  const dial = (host: string, to = port) => views()[0]?.options.dial({ host, port: to, isSecure: false });
  for (const host of [name, 'localhost', '127.0.0.1', '::ffff:7f00:1'])
    await expect(dial(host), host).rejects.toThrow('不对面板开放');
  // The refusal comes before the proxy is asked for a connection.
  expect(proxy.targets).toEqual([]);
  await bystander.close();
  // Nothing listens on that port here, so the proxy resolves the name; it may know more names.
  await expect(dial(name)).rejects.toThrow();
  // A rejection alone doesn't tell how far the attempt got; the record shows that this one reached
  // the proxy.
  expect(proxy.targets).toEqual([`${name}:${port}`]);
  await proxy.close();
});

test('a console that opens after its page has gone is closed again', async () => {
  // The reload falls between the moment when the opening takes the page's signal and the moment
  // when a console could be made.
  panel.answers.tmpUrl = () => page.reload();
  expect(await Panel.open('one')).toMatchObject({ ok: false });
  expect(views()).toEqual([]);
});
