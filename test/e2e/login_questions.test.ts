import { afterAll, beforeAll, expect, test } from 'vitest';
import { PASSWORD, type ScriptedServer, startScriptedServer } from '../peers/scripted_ssh';
import { findBarriers } from './accessibility';
import { label } from './label';
import { type Program, startProgram } from './program';

let program: Program;
let server: ScriptedServer;
beforeAll(async () => {
  [program, server] = await Promise.all([
    startProgram(),
    startScriptedServer({
      banner: 'Members <b>only</b>\r\nCodes come by phone.',
      questions: [
        { prompt: 'One-time password: ', echo: false },
        { prompt: 'Desk: ', echo: true },
      ],
      answers: ['123456', 'seven'],
      shell: (channel) => channel.write('ready> '),
    }),
  ]);
  const { host, port } = server;
  const login = { host, port, user: 'me', pass: PASSWORD, auType: 0, proxyType: 0 };
  await program.page.evaluate((saved) => window.terminal.add({ ...saved, name: '验证码', osType: 0 }), login);
});
afterAll(() => Promise.all([program.stop(), server.close()]));

test('what a server asks at a login is answered in one form, and by no key that was meant for the terminal', async () => {
  const { page } = program;
  await page.getByRole('treeitem', { name: '验证码' }).dblclick();
  await page.getByRole('button', { name: label('trust.unknown.trust') }).click();
  const form = page.getByRole('dialog', { name: label('trust.login.title') });
  await form.getByText('Members <b>only</b>').waitFor();
  const [code, desk] = [form.getByLabel('One-time password:'), form.getByLabel('Desk:')];
  await page.keyboard.type('ls\n');
  expect([await code.inputValue(), await desk.inputValue()]).toEqual(['', '']);

  await page.keyboard.press('Control+F6');
  await page.keyboard.type('000000\n');
  await form.getByText('服务器没有接受刚才的回答').waitFor();
  await code.fill('123456');
  await desk.fill('seven');
  await desk.press('Enter');
  await page.locator('.pane:visible').filter({ hasText: 'ready>' }).waitFor();

  // The files log in on their own, the monitor without a person.
  await form.getByText(label('word.files'), { exact: true }).waitFor();
  expect(await findBarriers(page)).toEqual([]);
  await form.getByRole('button', { name: label('trust.login.cancel') }).click();
  await page.getByText('没有回答服务器的问题').waitFor();
  await page.getByRole('button', { name: label('terminal.monitor.Monitor') }).click();
  await page.getByText('监控和 Agent 不会询问').waitFor();
});
