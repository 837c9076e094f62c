/*
 * Runs two programs with separate homes against one cloud service in this process, and checks that
 * both end with the same records after kills, restored databases, concurrent edits and refused
 * requests. Changes are mostly made through the page's own API, carried over by sync, and read
 * back from the other side. The order of the syncs matters: the sender goes first, and where both
 * sides have news the first one syncs again at the end. Programs, homes and service outlive a
 * single test, so the tests sign in under various names and look for hosts by group or name.
 */
import { copyFileSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { CloudService, PORTRAIT_WIDTH } from '../peers/cloud_service';
import { PASSWORD, type Script, startScriptedServer } from '../peers/scripted_ssh';
import { until } from '../peers/until';
import { removeFolder } from '../remove_folder';
import { findBarriers } from './accessibility';
import { label } from './label';
import { type Display, openDisplay, type Program, startProgram } from './program';

/**
 * Saved as the password of the hosts that addHosts makes, and later searched for byte by byte in
 * the files on disk.
 */
const SECRET = 'a password that nobody may read';
const homes = { office: '', laptop: '' };
const service = new CloudService();
let address: string;
let display: Display;
let office: Program;
let laptop: Program;

beforeAll(async () => {
  display = await openDisplay();
  address = await service.listen();
  // The folders are kept apart from the programs, so that one can be stopped and started again on
  // the same data.
  for (const name of ['office', 'laptop'] as const) homes[name] = mkdtempSync(join(tmpdir(), `kv-${name}-`));
  office = await start('office');
  laptop = await start('laptop');
});
// Each test begins with the pages as they are when they are opened.
beforeEach(async () => {
  // Changing only the hash doesn't load the page anew, so the reload has to follow to drop open
  // dialogs and forms.
  for (const { page } of [office, laptop]) {
    await page.evaluate(() => location.replace('#/'));
    await page.reload();
  }
});
afterAll(async () => {
  // Both programs must have stopped before their folders are removed below.
  await Promise.all([office.stop(), laptop.stop()]);
  display.close();
  service.close();
  for (const home of Object.values(homes)) removeFolder(home);
});

/** Takes over what others have sent, then sends what is new here. */
const sync = (program: Program) =>
  program.page.evaluate(async () => {
    if (await window.cloud.pull()) await window.cloud.push();
  });

const start = (name: keyof typeof homes) =>
  startProgram({ home: homes[name], display, env: { KV_TERM_CLOUD: address } });

/** Saves hosts in a group of their own; gives how many the program has confirmed. */
const addHosts = (program: Program, device: string, count: number) =>
  program.page.evaluate(
    async ({ device, count, pass }) => {
      // The answer isn't used: the group is looked up by its name in the fresh list, and its id
      // goes into the hosts.
      await window.termGroup.add('', device);
      const tree = await window.terminal.list();
      const groupId = tree.ok ? tree.data.groups.find((group) => group.name === device)?.id : '';
      const fields = { port: 22, osType: 0, auType: 0, user: 'root', pass, proxyType: 0, groupId };
      const names = Array.from({ length: count }, (_, at) => `${device} ${at}`);
      const answers = [];
      // One after another, so that the hosts are created in the order of their numbers.
      for (const name of names) answers.push(await window.terminal.add({ ...fields, name, host: name }));
      return answers.filter((answer) => answer.ok).length;
    },
    { device, count, pass: SECRET },
  );

/** The whole saved tree, with passwords. */
const savedHosts = (program: Program) =>
  program.page.evaluate(async () => {
    // The list supplies only the ids here; each host is then fetched by itself for its password.
    // Entries look like "office/office 7/" and the password, and are sorted so that two devices
    // can be compared. A host that can't be read leaves false in the list, which makes a
    // comparison fail instead of hiding the gap.
    const tree = await window.terminal.list();
    const groups = tree.ok ? tree.data.groups : [];
    const hosts = groups.flatMap((group) => group.terminals);
    const records = await Promise.all(hosts.map(({ id }) => window.terminal.get(id)));
    return records
      .map((host) => host.ok && `${host.data.group?.name}/${host.data.name}/${host.data.pass}`)
      .sort();
  });

/** Ends the program with no warning as soon as the service has had so many more requests of a kind. */
async function killAfter(program: Program, path: string, requests: number): Promise<void> {
  // The executor runs at once, so the counter is in place before the push below begins. With 5
  // requests asked for, the fifth on this path resolves the promise; other paths aren't counted,
  // and undefined leaves the requests as they are.
  const killed = new Promise<void>((done) => {
    let seen = 0;
    service.fault = (asked) => {
      if (asked === path && ++seen === requests) done();
      return undefined;
    };
  });
  // Not awaited, since the page goes away with the program in the middle of this call; the
  // rejection that follows is swallowed.
  void program.page.evaluate(() => window.cloud.push()).catch(() => {});
  await killed;
  await program.stop();
  service.fault = () => undefined;
}

/**
 * Gives full paths at any depth, with the folders themselves left out.
 */
function filesBelow(folder: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name));
}

test('two programs keep the same hosts though one is killed in the middle of its sync', async () => {
  for (const program of [office, laptop]) {
    expect(await program.page.evaluate(() => window.cloud.login('ada'))).toMatchObject({ ok: true });
  }
  expect(await addHosts(office, 'office', 8)).toBe(8);
  expect(await addHosts(laptop, 'laptop', 4)).toBe(4);
  // The four hosts of the laptop are in the cloud before the office is stopped at its fifth push
  // request, so the office restarts with its own push half done and foreign hosts still to fetch.
  await sync(laptop);
  await killAfter(office, '/cloud/sync/push', 5);
  office = await start('office');
  // The next sync begins with expired tokens and runs while three more hosts are being added.
  service.expireTokens();
  await Promise.all([sync(office), addHosts(office, 'evening', 3)]);
  // The office sends, the laptop takes that over and sends its own, and the second turn of the
  // office fetches what the laptop had new.
  for (const program of [office, laptop, office]) await sync(program);

  const hosts = await savedHosts(office);
  // 8 from the office, 4 from the laptop and 3 of the evening: a lost host or one that was sent
  // twice would change the sum.
  expect(hosts).toHaveLength(15);
  expect(hosts).toContain(`office/office 7/${SECRET}`);
  expect(await savedHosts(laptop)).toEqual(hosts);
  // Files are searched as raw bytes, so the password would also be found inside a binary database.
  const readable = filesBelow(join(homes.office, 'data')).filter((file) =>
    readFileSync(file).includes(SECRET),
  );
  expect(readable).toEqual([]);
});

test('a database that is restored from a copy, or lost, gets back all that the cloud has', async () => {
  const file = filesBelow(homes.office).find((name) => name.endsWith('app.db')) ?? '';
  const copy = `${file}.copy`;
  // The office still has hosts from the test before, so only the group of this test is compared.
  // String() is there for the false that savedHosts gives for an unreadable host.
  const nights = async () => (await savedHosts(office)).filter((host) => String(host).startsWith('backup/'));
  for (const program of [office, laptop]) {
    await program.page.evaluate(() => window.cloud.login('nora'));
    await sync(program);
  }
  await addHosts(laptop, 'backup', 2);
  for (const program of [laptop, office]) await sync(program);
  // The database is copied only after the program has ended, so nothing writes to it meanwhile.
  // The copy knows both hosts under their first names.
  await office.stop();
  copyFileSync(file, copy);
  office = await start('office');
  await laptop.page.evaluate(async () => {
    const saved = await window.terminal.flatList();
    const hosts = saved.ok ? saved.data.filter(({ name }) => name.startsWith('backup')) : [];
    // Which of the two is edited and which deleted makes no difference, because they differ only
    // in names that don't appear in the expected result.
    const [edited, deleted] = hosts.map(({ id }) => id);
    const host = await window.terminal.get(edited ?? '');
    if (host.ok) {
      const groupId = host.data.group?.id ?? '';
      await window.terminal.update(edited ?? '', { ...host.data, groupId, name: 'renamed' });
      // The new host takes its password from the old one, so it is expected with the same secret.
      await window.terminal.add({ ...host.data, groupId, name: 'later', host: 'later' });
    }
    await window.terminal.delete(deleted ?? '');
  });
  for (const program of [laptop, office]) await sync(program);
  // In the order that savedHosts sorts them, with "later" before "renamed".
  const expected = [`backup/later/${SECRET}`, `backup/renamed/${SECRET}`];
  expect(await nights()).toEqual(expected);
  // First the database is older than the cloud, then it is gone. Only the office syncs afterwards,
  // so the rename, the deletion and the new host must all come from the service, and the outdated
  // copy must not bring the deleted host back.
  for (const restore of [() => copyFileSync(copy, file), () => rmSync(file)]) {
    await office.stop();
    restore();
    office = await start('office');
    await sync(office);
    expect(await nights()).toEqual(expected);
  }
});

test('a host that another device changes while it is open has its new name and password, also where the old one was refused', async () => {
  // The prompt tells which password was in force when the shell was opened: "first>" before the
  // change below, "second>" after it.
  const script: Script = { shell: (channel) => channel.write(`${script.password ?? 'first'}> `) };
  const server = await startScriptedServer(script);
  try {
    const { page } = office;
    for (const program of [office, laptop]) await program.page.evaluate(() => window.cloud.login('ada'));
    const login = { host: server.host, port: server.port, user: 'me', osType: 0, auType: 0, proxyType: 0 };
    // The record is found by the server's port and not by its name. That way the laptop, which got
    // the host by sync, updates the same one under a new name instead of adding another.
    const save = (program: Program, name: string, pass: string) =>
      program.page.evaluate(
        async ({ name, ...fields }) => {
          const saved = await window.terminal.flatList();
          const old = saved.ok ? saved.data.find(({ port }) => port === fields.port) : undefined;
          if (old) await window.terminal.update(old.id, { ...fields, name });
          else await window.terminal.add({ ...fields, name });
        },
        { ...login, name, pass },
      );
    await save(office, 'web', PASSWORD);
    for (const program of [office, laptop]) await sync(program);

    await page.getByRole('treeitem', { name: 'web' }).dblclick();
    await page.getByRole('button', { name: label('trust.unknown.trust') }).click();
    await page.getByText('first>').waitFor();

    // The files of the server ask for a login of their own, which it has learnt to refuse meanwhile.
    const again = page.getByRole('button', { name: label('word.retry') });
    await again.waitFor();
    let answer = () => {};
    // Stays pending until answer() is called, which happens only after the click in the terminal
    // pane. This fixes the order of the two.
    script.held = new Promise((done) => {
      answer = done;
    });
    // The open shell goes on, but a new login with the saved password is refused from here on.
    script.password = 'second';
    await again.click();
    await page.locator('.terminal-pane').click();
    answer();
    const form = page.getByRole('dialog', { name: label('terminal.monitor.failed.authAction') });
    await form.waitFor();

    await save(laptop, 'shop', script.password);
    for (const program of [laptop, office]) await sync(program);
    // Nobody has filled in the form: it has to go because the synced record brings a password that
    // works.
    await form.waitFor({ state: 'hidden' });
    await page.getByRole('treeitem', { name: 'shop' }).waitFor();
    // The tab that was already open must take the new name too, not only the tree.
    await page.locator('.tab-card', { hasText: 'shop' }).waitFor();
    await page.locator('.terminal-pane').click({ button: 'right' });
    await page.getByRole('menuitem', { name: label('word.reconnect') }).click();
    // The scripted one can't say whether something runs there.
    await page.getByRole('button', { name: label('extra.ending.confirm') }).click();
    // Only a shell opened after the change greets like this, so the reconnect used the password
    // from the laptop.
    await page.getByText('second>').waitFor();
  } finally {
    // Also when a step fails, so that the server doesn't outlive its test.
    await server.close();
  }
});

test('a form that was open while a sync changed its record saves only what was typed, and lists follow the sync', async () => {
  const { page } = office;
  for (const program of [office, laptop]) await program.page.evaluate(() => window.cloud.login('joan'));
  const id = await page.evaluate(async () => {
    const login = { osType: 0, auType: 0, user: 'root', pass: 'first', proxyType: 0 };
    const added = await window.terminal.add({ name: 'mail', host: 'mail', port: 22, ...login });
    await window.aiProvider.add({ vendor: 'openai', name: 'joint', apiKey: 'sk-one-two-three' });
    return added.ok ? added.data.id : '';
  });
  for (const program of [office, laptop]) await sync(program);

  await page.getByRole('treeitem', { name: 'mail' }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: label('global.handel1') }).click();
  const form = page.getByRole('dialog', { name: '【mail】' });
  // Only the name is typed. The form was opened while the password was still "first", and it stays
  // open during the sync below.
  await form.getByPlaceholder(label('terminal.model.form.ploList.name')).fill('post');
  await laptop.page.evaluate(async (host) => {
    const saved = await window.terminal.get(host);
    if (saved.ok) await window.terminal.update(host, { ...saved.data, pass: 'second', remark: 'rack 4' });
  }, id);
  for (const program of [laptop, office]) await sync(program);
  // If saving wrote back the whole form as it was opened, "first" would replace the "second" that
  // has just come in, and the remark would be lost.
  await form.getByRole('button', { name: label('word.save') }).click();
  await page.getByRole('treeitem', { name: 'post' }).waitFor();
  // The office goes first, as it has the new name that the laptop is to take over.
  for (const program of [office, laptop]) {
    await sync(program);
    const saved = await program.page.evaluate((host) => window.terminal.get(host), id);
    expect(saved).toMatchObject({ data: { name: 'post', pass: 'second', remark: 'rack 4' } });
  }

  await page.getByRole('button', { name: label('header.command') }).click();
  await page.getByRole('button', { name: 'AI Agent', exact: true }).last().click();
  await page.getByRole('article', { name: 'joint' }).waitFor();
  await laptop.page.evaluate(async () => {
    const saved = await window.aiProvider.list();
    const joint = saved.ok ? saved.data.find(({ name }) => name === 'joint') : undefined;
    await window.aiProvider.update(joint?.id ?? '', { name: 'renamed elsewhere' });
  });
  // The laptop has changed the name and the office now changes the key of the same provider, with
  // no sync in between. Both changes have to survive.
  await page.evaluate(async () => {
    const saved = await window.aiProvider.list();
    const joint = saved.ok ? saved.data.find(({ name }) => name === 'joint') : undefined;
    await window.aiProvider.update(joint?.id ?? '', { apiKey: 'sk-four-five-six' });
  });
  // The laptop sends the name, the office takes it and sends the key, and the laptop needs a
  // second turn to get the key.
  for (const program of [laptop, office, laptop]) await sync(program);
  await page.getByRole('article', { name: 'renamed elsewhere' }).waitFor();
  for (const program of [laptop, office]) {
    const saved = await program.page.evaluate(() => window.aiProvider.list());
    // The list must have exactly two entries, the first of any content. The preview keeps the
    // first and last four characters: "sk-four-five-six" becomes "sk-f****-six".
    expect(saved).toMatchObject({
      data: [{}, { name: 'renamed elsewhere', apiKeyPreview: 'sk-f****-six' }],
    });
  }
});

test('look, language and shortcuts that one machine chooses hold in the window of the other at once', async () => {
  const { page } = laptop;
  for (const program of [office, laptop]) await program.page.evaluate(() => window.cloud.login('ida'));
  await page.getByRole('button', { name: label('setting.account.user') }).click();
  await page
    .getByRole('button', { name: label('word.settings'), exact: true })
    .first()
    .click();
  await page.getByRole('button', { name: label('setting.shortcuts.title') }).click();
  // The locator is resolved anew at each use. It matches while the window is in Chinese, so the
  // last check works only once the language is back.
  const keys = page.getByRole('button', { name: '修改清屏的键位' });
  await keys.waitFor();
  const choose = async (theme: 'dark' | 'light', language: 'en-US' | 'zh-CN') => {
    const choice = { theme, language };
    await office.page.evaluate(async ({ theme, language }) => {
      await window.settings.setTheme(theme);
      await window.settings.setLanguage(language);
      await window.settings.setShortcut('session.clear', 'ctrl+alt+KeyK');
    }, choice);
    // The office sends and the laptop takes over; its page is never reloaded here, so the changes
    // have to show in the window as it stands.
    for (const program of [office, laptop]) await sync(program);
  };
  const look = page.locator('html[data-theme=dark]');
  await choose('dark', 'en-US');
  await page.getByRole('heading', { name: 'Shortcuts' }).first().waitFor();
  await look.waitFor();
  await choose('light', 'zh-CN');
  // The selector asks for the dark theme, so its element counts as gone once the attribute has
  // another value.
  await look.waitFor({ state: 'detached' });
  await expect.poll(() => keys.innerText()).toMatch(/^Ctrl\s+Alt\s+K$/);
});

test('servers that are dragged apart in two windows end in one order in both', async () => {
  // The name matches in part, so "shelf" also fits "shelf 0"; the first match is the group, which
  // stands above its hosts.
  const row = ({ page }: Program, name: string) => page.getByRole('treeitem', { name }).first();
  // The blank behind "shelf" leaves out the group itself, and the prefix leaves out hosts of other
  // tests.
  const shown = async ({ page }: Program) => {
    const names = await page.getByRole('treeitem').locator('.name').allTextContents();
    return names.filter((name) => name.startsWith('shelf ')).join(', ');
  };
  for (const program of [office, laptop]) await program.page.evaluate(() => window.cloud.login('vera'));
  await addHosts(office, 'shelf', 5);
  for (const program of [office, laptop]) {
    await sync(program);
    await row(program, 'shelf').click();
    await expect.poll(() => shown(program)).toBe('shelf 0, shelf 1, shelf 2, shelf 3, shelf 4');
  }
  // Four pixels below the row's upper edge, so that the drop lands in front of the row.
  const above = { targetPosition: { x: 60, y: 4 } };
  await row(office, 'shelf 4').dragTo(row(office, 'shelf 0'), above);
  await expect.poll(() => shown(office)).toBe('shelf 4, shelf 0, shelf 1, shelf 2, shelf 3');
  await row(laptop, 'shelf 0').dragTo(row(laptop, 'shelf 3'), above);
  await expect.poll(() => shown(laptop)).toBe('shelf 1, shelf 2, shelf 0, shelf 3, shelf 4');
  await row(laptop, 'shelf 1').dragTo(row(laptop, 'shelf 4'), above);
  await expect.poll(() => shown(laptop)).toBe('shelf 2, shelf 0, shelf 3, shelf 1, shelf 4');
  for (const program of [office, laptop, office]) await sync(program);
  // The office moved only 4, to the front; the laptop moved 0 and then 1, which gave 2, 0, 3, 1.
  // The common order has both: 4 first, then the rest as the laptop left it.
  await expect.poll(() => shown(office)).toBe('shelf 4, shelf 2, shelf 0, shelf 3, shelf 1');
  await expect.poll(() => shown(laptop)).toBe(await shown(office));
});

test('worked from the screen, two programs have the same hosts though a sync was cut off', async () => {
  const button = ({ page }: Program, name: string) => page.getByRole('button', { name, exact: true });
  const openAccount = async (program: Program) => {
    await program.page.evaluate(() => window.cloud.login('grace'));
    await button(program, 'Kelvo账号').click();
    await button(program, '设置').first().click();
    await button(program, label('setting.account.title')).click();
    await program.page.getByText('gr***@example.com').last().waitFor();
  };
  try {
    for (const program of [office, laptop]) await openAccount(program);
    await addHosts(office, 'night', 6);
    const portrait = office.page.locator('.settings-modal').getByAltText(label('setting.account.user'));
    // The width is 0 until the picture is loaded and decoded, so this shows more than that the
    // element exists.
    await until(async () =>
      expect(await portrait.evaluate((img: HTMLImageElement) => img.naturalWidth)).toBe(PORTRAIT_WIDTH),
    );
    let sent = 0;
    // Three push requests pass and each later one is cut, so the sync fails with part of its
    // records already sent. Other paths don't raise the counter.
    service.fault = (path) => (path === '/cloud/sync/push' && ++sent > 3 ? 'cut' : undefined);
    await button(office, '手动同步').click();
    await office.page.getByText(label('setting.account.syncModal.pushErrorTitle')).waitFor();
    expect(await findBarriers(office.page)).toEqual([]);
    // Must come before the retry, which would be cut off as well.
    service.fault = () => undefined;
    // The list behind the settings may be late, and offers the same.
    await button(office, label('word.retry')).last().click();
    await office.page.getByText(label('setting.account.syncModal.summary.successTitle')).waitFor();
    await button(office, '完成').click();
    await button(laptop, '手动同步').click();
    await laptop.page.getByText(label('setting.account.syncModal.summary.successTitle')).waitFor();
    expect(await savedHosts(laptop)).toContain(`night/night 5/${SECRET}`);
    // With nothing new on either side, the second sync ends with a summary of its own.
    await button(laptop, '再次同步').click();
    await laptop.page.getByText(label('setting.account.syncModal.summary.latestTitle')).waitFor();
    await button(laptop, '完成').click();
    // The 2 is the first digit of the year, which shows that a date stands there.
    await laptop.page.getByText(/^上次同步：2/).waitFor();
    expect(await savedHosts(laptop)).toEqual(await savedHosts(office));

    const { page } = laptop;
    const times = page.getByRole('dialog', { name: label('setting.account.autoSync') });
    await button(laptop, '设置').last().click();
    await times.getByText('每天 00:00 执行一次').waitFor();
    await times.getByRole('combobox', { name: label('setting.account.autoModal.label') }).press('Enter');
    await page.getByRole('option', { name: label('extra.cron.everyNMinutes') }).click();
    await times.getByText('每 30 分钟执行一次').waitFor();
    const minute = times.getByRole('spinbutton', { name: label('extra.cron.minuteUnit') });
    // 60 is refused while it stands in the field, and 0 when Enter is pressed. The dialog stays
    // open both times and closes only on 20.
    await minute.fill('60');
    await times.getByText(label('extra.cron.minuteError')).waitFor();
    await minute.fill('0');
    await minute.press('Enter');
    await page.getByText('执行周期无效').waitFor();
    await minute.fill('20');
    await minute.press('Enter');
    await times.waitFor({ state: 'hidden' });
    await page.getByRole('switch', { name: label('setting.account.autoSync') }).press('Space');
    await expect
      .poll(() => page.evaluate(() => window.settings.getSync()))
      .toMatchObject({ data: { enabled: 1, cron: { expr: '*/20 * * * *', type: 'NM' } } });

    await button(laptop, '退出登录').click();
    await button(laptop, label('setting.account.logout')).last().click();
    await button(laptop, label('word.signIn')).waitFor();
    // Otherwise Escape would no longer close the settings.
    await expect
      .poll(() => page.evaluate(() => document.activeElement?.closest('.settings-modal') !== null))
      .toBe(true);
    await button(laptop, '手动同步').click();
    await page.getByText(label('setting.account.syncModal.notLogged')).waitFor();

    // The sign-in goes past the page's own controls, so a focus event follows it, after which the
    // window is expected to show the new account's state without a reload.
    await office.page.evaluate(async () => {
      await window.cloud.login('heidi');
      window.dispatchEvent(new Event('focus'));
    });
    await office.page.getByText(/^属于其他账号的记录：[1-9]/).waitFor();
    await button(office, '归入此账号').click();
    await button(office, '归入此账号').waitFor({ state: 'hidden' });

    // Every request is now refused, whatever its path, and the next focus must bring this to
    // light.
    service.fault = () => 'unauthorized';
    await office.page.keyboard.press('Escape');
    await office.page.evaluate(() => window.dispatchEvent(new Event('focus')));
    await button(office, '登录已失效').waitFor();
  } finally {
    // The service is shared, so no fault may remain when a step above fails.
    service.fault = () => undefined;
  }
});
