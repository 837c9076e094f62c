import { afterAll, beforeAll, expect, test } from 'vitest';
import { type SessionBus, startPanel, startSessionBus } from '../peers/session_bus';
import { type Program, startProgram } from './program';

let session: SessionBus;
let panel: Awaited<ReturnType<typeof startPanel>>;
let program: Program;
beforeAll(async () => {
  session = await startSessionBus();
  panel = await startPanel(session);
  program = await startProgram({ env: { DBUS_SESSION_BUS_ADDRESS: session.address } });
});
afterAll(async () => {
  await program.stop();
  session.close();
});

const windows = () =>
  program.display.run('xdotool', 'search', '--onlyvisible', '--class', 'kv-term').catch(() => '');

test('the tray brings a hidden window back as it was, its page never having slept', async () => {
  const { page, display } = program;
  expect(await panel.property('ToolTip')).toEqual(['', [], 'Kelvo终端', '']);
  await page.evaluate(async () => {
    await window.settings.set('app.system.closeActionByPlatform.linux', 1);
    await window.settings.set('app.system.exitTips', 1);
    let ticks = 0;
    setInterval(() => Object.assign(window, { ticks: ++ticks }), 10);
  });
  const [id] = (await windows()).split('\n');
  await display.run('xdotool', 'windowmove', '--sync', String(id), '60', '70');
  const place = () => display.run('xdotool', 'getwindowgeometry', String(id));
  // The program may have been placing it itself until then.
  await expect.poll(place).toContain('Position: 60,70');
  const before = await place();

  await display.run('wmctrl', '-c', 'Kelvo');
  await expect.poll(windows).toBe('');
  const ticks = () => page.evaluate(() => (window as unknown as { ticks: number }).ticks);
  const atHiding = await ticks();
  // A page that the browser has put to sleep would get there after a minute.
  await expect.poll(ticks).toBeGreaterThan(atHiding + 60);

  // A dock shows it without asking the program, whose close button must go on working.
  await display.run('xdotool', 'windowmap', '--sync', String(id));
  await display.run('wmctrl', '-c', 'Kelvo');
  await expect.poll(windows).toBe('');

  await panel.activate();
  await expect.poll(windows).toBe(id);
  await expect.poll(place).toBe(before);
});

test('a quit from the tray shows the hidden window whose unsaved work stands against it', async () => {
  const { page, display } = program;
  await page.evaluate(() => {
    addEventListener('beforeunload', (event) => event.preventDefault(), { once: true });
  });
  await display.run('wmctrl', '-c', 'Kelvo');
  await expect.poll(windows).toBe('');
  await panel.choose('退出');
  await expect.poll(windows).not.toBe('');
  // While the refusal is still being taken in, another wish counts as the same.
  const isOver = async () => {
    await panel.choose('退出').catch(() => {});
    return program.process.exitCode;
  };
  await expect.poll(isOver).toBe(0);
});
