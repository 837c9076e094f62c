/*
 * Puts a panel on an SSH server through the program's own window, from the form to the card that
 * stands there afterwards. A small HTTP server hands out a shell script, which reads a file in the
 * server's home to learn whether it should fail, wait or succeed, so that one test can go through
 * all outcomes in turn. Program, page, server and panel are shared by the whole file. The setup
 * has a fixed order: the script contains the panel's key, and the program is started with the
 * script's address and digest.
 */
import { createHash } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startPanel, type TestPanel } from '../peers/panel';
import { accessByKey, type SshServer, startSshServer } from '../peers/sshd';
import { findBarriers } from './accessibility';
import { label } from './label';
import { type Program, startProgram } from './program';

let program: Program;
let page: Page;
let server: SshServer;
/**
 * The test closes this panel and puts another in its place, so the teardown closes whichever came
 * last.
 */
let panel: TestPanel;
/** The maker's download site. */
const site = createServer((_, response) => response.end(installer));
/**
 * Read at each request, so the site can be created before the script exists. Once the digest is
 * taken, the text must stay as it is.
 */
let installer: string;

beforeAll(async () => {
  [server, panel] = await Promise.all([startSshServer(), startPanel()]);
  // Port 0 lets the system choose a free port, so the site must be listening before its address is
  // asked for below.
  await new Promise<void>((listening) => site.listen(0, '127.0.0.1', listening));
  // The key is printed in two halves with a pause between them, and so is the label of the outer
  // address, so that the reader has to join output that arrives in pieces.
  const half = panel.key.length / 2;
  // Doubled backslashes reach the shell as single ones, and printf turns them into line ends and
  // colour codes. A way without a case of its own, such as `succeeds`, goes on to the lines after
  // `esac`.
  installer = `
    case $(cat ~/way) in
      fails) printf 'No room left\\n安装日志路径: /tmp/install.log\\n'; exit 1;;
      waits) echo 正在安装; sleep 60;;
    esac
    printf 'Kelvo面板安装成功\\n面板版本: 1.2.3\\n外网面'; sleep 0.1
    printf '板地址: http://203.0.113.7:9999\\n内网面板地址-1: ${panel.url}\\n面板账号: ada\\n面板密码: secret\\n'
    printf 'Kelvo终端密钥: \\033[32m${panel.key.slice(0, half)}'; sleep 0.1
    printf '${panel.key.slice(half)}\\033[0m\\n安装日志路径: /tmp/install.log\\n'
  `;
  program = await startProgram({
    env: {
      KV_TERM_PANEL_SCRIPT: `http://127.0.0.1:${(site.address() as AddressInfo).port}/install.sh`,
      KV_TERM_PANEL_SCRIPT_DIGEST: createHash('sha256').update(installer).digest('hex'),
    },
  });
  page = program.page;
  // The data directory is known only once the program has started.
  server.trustIn(program.dataDir);
  // The login is nobody's real one: it has a `sudo` of its own, and never is root.
  mkdirSync(join(server.home, 'bin'));
  // The mode counts only when a file is created. It is set here, and the later overwriting in
  // `prepare` keeps the file executable.
  writeFileSync(join(server.home, 'bin/sudo'), '', { mode: 0o755 });
  writeFileSync(join(server.home, 'bin/id'), '#!/bin/sh\necho 1000\n', { mode: 0o755 });
  // Putting this directory first lets the `sudo` and `id` above hide those of the system.
  writeFileSync(join(server.home, '.bash_profile'), 'PATH=$HOME/bin:$PATH\n');
});
afterAll(async () => {
  await program.stop();
  site.close();
  await Promise.all([server.stop(), panel.close()]);
});

/** What comes of the next installation. */
function prepare(way: 'succeeds' | 'fails' | 'waits' | 'refuses'): void {
  // The script reads this file when it runs, so each way has to be prepared before `install` is
  // called.
  writeFileSync(join(server.home, 'way'), way);
  // The willing `sudo` drops its first argument and becomes the rest: called with `-x cmd arg`, it
  // runs `cmd arg`.
  const sudo = way === 'refuses' ? 'echo "sudo: a password is required" >&2; exit 1' : 'shift; exec "$@"';
  writeFileSync(join(server.home, 'bin/sudo'), `#!/bin/sh\n${sudo}\n`);
}

const button = (name: string) => page.getByRole('button', { name, exact: true });
const dialog = (name: string) => page.getByRole('dialog', { name, exact: true });

const closeTerminal = () =>
  dialog(label('panel.popup.install.title'))
    .getByRole('button', { name: label('word.close') })
    .click();

async function install(): Promise<void> {
  await button(label('word.ok')).click();
  await button(label('panel.popup.install.title')).click();
}

test('the panel is installed on a server, saved, and told with its login', async () => {
  const login = { ...accessByKey(server), name: '上海 1', osType: 0 };
  // The second argument is the id under which the login is deleted again further down.
  const saved = await page.evaluate((fields) => window.terminal.add(fields, 'saved'), login);
  expect(saved).toMatchObject({ ok: true });
  await page
    .locator('#kv-side')
    .getByRole('button', { name: label('word.panel'), exact: true })
    .click();
  await page
    .getByRole('toolbar')
    .getByRole('button', { name: label('word.panel') })
    .click();
  await page.getByText(label('panel.popup.setup.ownerNode')).click();
  expect(await findBarriers(page)).toEqual([]);
  await button(label('word.ok')).click();
  await page.getByPlaceholder(label('panel.popup.form.plo.title')).fill('北京');
  // A saved server brings its login.
  await page.getByPlaceholder(label('word.enterHost')).pressSequentially('上海 1 127');
  await page.getByRole('option', { name: '上海' }).click();
  // The form has taken over the login by now. With this entry gone, the single host found at the
  // end must come from the installation.
  await page.evaluate(() => window.terminal.delete('saved'));
  await page.getByRole('switch').press('Enter');
  expect(await findBarriers(page)).toEqual([]);

  // Each of these leaves the form as it was, for another attempt.
  prepare('refuses');
  await install();
  await page.getByText('安装需要使用 root 用户').waitFor();
  await page.locator('.xterm').getByText('a password is required').waitFor();
  expect(await findBarriers(page)).toEqual([]);
  await closeTerminal();
  prepare('fails');
  await install();
  await page.getByText('面板没有安装成功').waitFor();
  await page.locator('.xterm').getByText('No room left').waitFor();
  await closeTerminal();
  prepare('waits');
  await install();
  await page.locator('.xterm').getByText('正在安装').waitFor();
  // The rest of the window isn't held up by it.
  const side = page.locator('#kv-side');
  // The script is still in its sleep of 60 seconds while the screens are changed.
  await side.getByRole('button', { name: label('word.terminal'), exact: true }).click();
  await page.getByText('正在安装').waitFor({ state: 'hidden' });
  await side.getByRole('button', { name: label('word.panel'), exact: true }).click();
  await closeTerminal();
  // Closing the terminal of a running installation raises a question first, and the form is free
  // again only after the answer.
  await page.getByText(label('panel.popup.xtermModel.install.txt')).waitFor();
  await button(label('panel.popup.xtermModel.install.end')).click();

  prepare('succeeds');
  // A firewall still keeps everybody out.
  await panel.close();
  await install();
  // Just the five lines about the panel and its login are listed, without the key and the log
  // path. The outer address is whole again, though it was printed in two pieces.
  const lines = dialog(label('panel.popup.install.title')).getByRole('listitem');
  await lines.first().waitFor();
  expect(await lines.allTextContents()).toEqual([
    '面板版本: 1.2.3',
    '外网面板地址: http://203.0.113.7:9999',
    `内网面板地址-1: ${panel.url}`,
    '面板账号: ada',
    '面板密码: secret',
  ]);
  expect(await findBarriers(page)).toEqual([]);
  await closeTerminal();
  const card = page.getByRole('article', { name: '北京' });
  await card.getByText('无法连接面板').waitFor();
  // The same port and token make the key that was saved fit this panel too, so the card recovers
  // without any change to it.
  panel = await startPanel({ port: Number(new URL(panel.url).port), token: panel.token });
  await card.getByText(label('panel.body.load')).waitFor();
  const hosts = await page.evaluate(() => window.terminal.flatList());
  // An array has to match in length as well, so this also says that there is exactly one host.
  expect(hosts).toMatchObject({ data: [{ name: '北京', host: server.host, port: server.port }] });
});
