/*
 * Drives one running program through its page, as a user would, and checks the outcome both on the
 * screen and through the bridges the page has on `window`. The tests share that program and
 * whatever it has stored. The second one needs the proxy `office` that the first one adds, so the
 * two can't be swapped or run apart. The third needs a command list that is still empty. Locators
 * are looked up anew at each use, while plain reads such as `cells` are polled until the page has
 * caught up.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findBarriers } from './accessibility';
import { label } from './label';
import { type Program, startProgram } from './program';

let program: Program;
let page: Page;
beforeAll(async () => {
  program = await startProgram();
  page = program.page;
});
afterAll(() => program.stop());

/**
 * The exact match keeps a name from also finding a longer one that contains it. Where a dialog and
 * the page behind it both have such a button, `last()` takes the one that stands later in the
 * document. `page` is read at the call, since it is set only in `beforeAll`.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true }).last();
/** Each test finds its own way, whatever was open before. */
const goTo = (path: string) => page.evaluate((to) => location.replace(`#${to}`), path);
/**
 * Reads what is there at once, without waiting, so callers hand it to `expect.poll`.
 */
const cells = () => page.getByRole('cell').allInnerTexts();

test('a login and a proxy that are added on the way to a server are chosen, and kept for others', async () => {
  await goTo('/');
  await button(label('word.server')).click();
  await page.getByPlaceholder(label('terminal.model.form.ploList.name'), { exact: true }).fill('web');
  await page.getByPlaceholder(label('word.enterHost')).fill('10.0.0.1');
  await page.getByRole('radio', { name: label('word.credential') }).click();
  // `last()` counts on the login's list being the last on the page at this moment. Further down,
  // the same locator means the proxy's list.
  await page.locator('.el-select').last().click();
  await button(label('word.addCredential')).click();
  const login = page.getByRole('dialog', { name: label('word.addCredential') });
  await login.getByPlaceholder(label('setting.login.model.from.ploList.name')).fill('deploy');
  await login.getByPlaceholder(label('word.enterUser')).fill('root');
  // The blanks around the password are there to be cut off: the stored login is expected to hold
  // `secret`.
  await login.getByPlaceholder(label('word.enterPassword')).fill(' secret ');
  await login.getByRole('button', { name: label('word.ok') }).click();
  // The new login has to show up in the list's field before the form is used further, which proves
  // that it was chosen without another click.
  await page.locator('.el-select').getByText('deploy').waitFor();

  await page.getByRole('button', { name: label('extra.terminal.advancedConfig') }).click();
  await page.getByRole('radio', { name: label('word.proxy') }).click();
  // A proxy is asked for but none is chosen yet, so this save has to fail with an error at the
  // field and leave the form open.
  await button(label('word.save')).click();
  await page.locator('.el-form-item__error', { hasText: label('word.chooseProxy') }).waitFor();
  await page.locator('.el-select').last().click();
  await button(label('word.addProxy')).click();
  const proxy = page.getByRole('dialog', { name: label('word.addProxy') });
  await proxy.getByPlaceholder(label('setting.agentPool.model.from.ploList.name')).fill('office');
  await proxy.getByPlaceholder(label('word.enterHost')).fill('10.0.0.9');
  // One more than the highest port, 65535, so the dialog must refuse it and stay open.
  await proxy.getByPlaceholder(label('word.enterPort')).fill('65536');
  await proxy.getByRole('button', { name: label('word.ok') }).click();
  await proxy.getByText(label('word.invalidPort')).waitFor();
  // Choosing the kind also replaces the refused port: nothing else is typed, yet the list shows
  // 1080 afterwards.
  await proxy.getByRole('radio', { name: 'SOCKS5' }).click();
  await proxy.getByRole('button', { name: label('word.ok') }).click();
  await proxy.waitFor({ state: 'hidden' });
  // What was added is chosen, and the list that it was added from has the keys again.
  await page.locator('.el-select:focus-within').getByText('office（SOCKS5 · 10.0.0.9:1080）').waitFor();
  expect(await findBarriers(page)).toEqual([]);
  await button(label('word.save')).click();
  await page.getByRole('treeitem', { name: 'web' }).waitFor();

  const hosts = await page.evaluate(() => window.terminal.flatList());
  const logins = await page.evaluate(() => window.terminalCredential.list());
  // An array in `toMatchObject` must have the same length, so this also proves that there is
  // exactly one login.
  expect(logins).toMatchObject({ data: [{ pass: 'secret' }] });
  const id = logins.ok && logins.data[0]?.id;
  // The server refers to the login by its id and holds the kind of proxy that was chosen in the
  // form.
  expect(hosts).toMatchObject({ data: [{ au_type: 2, credential_id: id, proxy_type: 1 }] });

  await button(label('header.command')).click();
  // Away from the button, whose hint stands beside every part of the page.
  await page.mouse.move(800, 800);
  expect(await findBarriers(page)).toEqual([]);
  await button(label('setting.login.title')).click();
  await expect.poll(cells).toEqual(['deploy', 'root', '密码验证', expect.stringContaining('编辑')]);
  expect(await findBarriers(page)).toEqual([]);
});

test('a proxy is deleted knowing which AI providers it stops, and none of them goes past it', async () => {
  // Gives undefined when the list fails or the provider is gone, so the later check for 1 can't
  // pass by accident.
  const saved = () =>
    page.evaluate(async () => {
      const providers = await window.aiProvider.list();
      return providers.ok ? providers.data.find(({ name }) => name === 'abroad')?.proxyType : undefined;
    });
  // The provider is added through the bridge instead of its form. It uses the first proxy in the
  // list, which is `office` from the test before.
  await page.evaluate(async () => {
    const proxies = await window.proxy.list();
    const proxyId = proxies.ok ? proxies.data[0]?.id : '';
    await window.aiProvider.add({ vendor: 'openai', name: 'abroad', apiKey: 'sk', proxyType: 1, proxyId });
  });
  await button(label('setting.account.user')).click();
  await button(label('word.settings')).click();
  await button(label('setting.agentPool.title')).click();
  await page
    .getByRole('row', { name: /office/ })
    .getByRole('button', { name: label('word.delete') })
    .click();
  const question = page.getByRole('dialog', { name: label('setting.agentPool.operation.delete.tit') });
  // The question has to name the provider that would lose its proxy, here `abroad`, before
  // anything is deleted.
  await question.getByText(/重新选择连接方式：abroad/).waitFor();
  await question.getByRole('button', { name: label('setting.agentPool.operation.delete.tit') }).click();
  // Waiting for the row to go makes sure that the provider is read after the deletion and not
  // before it.
  await page.getByRole('row', { name: /office/ }).waitFor({ state: 'hidden' });
  // The provider still asks for a proxy, although its own is gone. Any other value would mean that
  // it had been switched to another way of connecting.
  expect(await saved()).toBe(1);
  await page
    .getByRole('dialog', { name: label('word.settings') })
    .getByRole('button', { name: label('global.closeModal') })
    .click();
  await goTo('/toolbox');
  await button('AI Agent').click();
  await button('修改服务商「abroad」').click();
  // With the proxy deleted, saving must stop at the form and ask for another one.
  await button(label('setting.aiAgent.actions.saveAndConnect')).click();
  await page.locator('.el-form-item__error', { hasText: label('word.chooseProxy') }).waitFor();
  await button(label('word.cancel')).click();
});

test('commands are grouped, ordered by their handles and renamed in place', async () => {
  await goTo('/toolbox');
  await button(label('terminal.commandPane.commonCommand')).click();
  await button(label('word.command')).click();
  await page.getByPlaceholder(label('terminal.command.model.form.ploList.name')).fill('磁盘');
  // The blanks in front and the line break at the end belong to the command. Unlike the password
  // above, they must survive saving and copying unchanged.
  await page.getByPlaceholder(label('terminal.command.model.form.ploList.cmd')).fill('  df -h\n');
  // A key that is held down still reaches the dialog while it closes.
  await page.evaluate(async () => {
    // The form is kept in a variable, so that it can be submitted a second time once the first
    // command is stored. A failed list counts as 1, or the loop would go on forever. The second
    // submit must add nothing: the names below hold 磁盘 once.
    const form = document.querySelector<HTMLFormElement>('[role=dialog] form');
    form?.requestSubmit();
    for (let saved = 0; saved === 0; ) {
      const list = await window.command.list();
      saved = list.ok ? list.data.length : 1;
    }
    form?.requestSubmit();
  });
  await button(label('word.group')).click();
  await page.getByPlaceholder(label('word.enterGroupName')).fill('系统');
  await page.keyboard.press('Enter');
  const row = (name: string) => page.getByRole('row').filter({ hasText: name });
  await row('系统')
    .getByRole('button', { name: label('global.add') })
    .click();
  await page.getByPlaceholder(label('terminal.command.model.form.ploList.name')).fill('内存');
  await page.getByPlaceholder(label('terminal.command.model.form.ploList.cmd')).fill('free -m');
  await button(label('word.ok')).click();

  // Names from top to bottom, groups and their commands alike. Handles have a title too and are
  // left out.
  const names = () => page.getByRole('cell').locator('span[title]:not(.handle)').allInnerTexts();
  await row('系统').getByRole('button', { name: '系统' }).click();
  await expect.poll(names).toEqual(['磁盘', '系统', '内存']);
  // `y` is measured from the top of the target row. On a command, 28 drops below it, while 16 on a
  // group drops into it.
  const drag = (name: string, to: string, y: number) =>
    row(name)
      .locator('.handle')
      .dragTo(row(to), { targetPosition: { x: 200, y } });
  // In the middle of a command nothing can be dropped.
  await drag('磁盘', '内存', 16);
  // From 磁盘, 系统, 内存 the first one moves below the last, which gives 系统, 内存, 磁盘.
  await drag('磁盘', '内存', 28);
  await expect.poll(names).toEqual(['系统', '内存', '磁盘']);
  // The order is read only after the next drag as well, so the two are checked together.
  await drag('系统', '磁盘', 28);
  await drag('磁盘', '系统', 16);
  await expect.poll(names).toEqual(['系统', '磁盘', '内存']);

  // The handle works by keyboard, too: one press moves 内存 up by one place, past 磁盘.
  await row('内存').locator('.handle').press('ArrowUp');
  await expect.poll(names).toEqual(['系统', '内存', '磁盘']);

  await row('系统')
    .getByRole('button', { name: label('global.handel1') })
    .click();
  await page.getByPlaceholder(label('word.enterGroupName')).fill('维护');
  await page.keyboard.press('Enter');
  await expect.poll(names).toEqual(['维护', '内存', '磁盘']);

  // A group is found by its name, and Enter takes it without saving yet.
  await row('磁盘')
    .getByRole('button', { name: label('global.handel1') })
    .click();
  await page.locator('.el-cascader input').click();
  await page.keyboard.type('维');
  // The arrow key needs a suggestion to go to, so the list has to be there first.
  await page.locator('.el-cascader__suggestion-item', { hasText: '维护' }).waitFor();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await button(label('word.ok')).click();
  const member = { name: '磁盘', value: '  df -h\n' };
  // The lengths count here as well: one group at the top, nothing beside it, and two commands in
  // it in this order.
  await expect
    .poll(() => page.evaluate(() => window.command.list()))
    .toMatchObject({ data: [{ name: '维护', children: [{ name: '内存' }, member] }] });
  await row('磁盘')
    .getByRole('button', { name: label('word.copy') })
    .click();
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe('  df -h\n');
  expect(await findBarriers(page)).toEqual([]);

  // The search looks into the command's text as well: `free` occurs in `free -m`, not in the name
  // 内存. The group stays visible around its match, while 磁盘 is hidden.
  await page.getByRole('textbox', { name: label('word.search') }).fill('free');
  await expect.poll(names).toEqual(['维护', '内存']);
  await row('维护')
    .getByRole('button', { name: label('word.delete') })
    .click();
  // What the search hides of the group would go, too.
  await page.getByRole('dialog').getByText('维护\n内存\n磁盘').waitFor();
});
