/*
 * Closes, reloads and quits the running program as a person at the desktop would, and checks that
 * the page has its say first. The page can be asked through a callback and answer with
 * `confirmClose`, or refuse through `beforeunload`. Each test has a program of its own, since
 * closing may end it. The outcome is read from its exit code or from the window's state in X.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { label } from './label';
import { type Program, startProgram } from './program';

let program: Program;
beforeEach(async () => {
  program = await startProgram();
});
afterEach(() => program.stop());

/** Nobody has clicked or typed in the page, as after a start with restored drafts. */
async function holdUnsavedWork(): Promise<void> {
  await program.page.evaluate(() => {
    const guard = (event: BeforeUnloadEvent) => event.preventDefault();
    addEventListener('beforeunload', guard);
    // The guard can be removed only by the same function object, so `saveWork` is made here, where
    // it is in reach.
    Object.assign(window, { vetoes: 0, saveWork: () => removeEventListener('beforeunload', guard) });
    // This listener stays when the guard goes. It counts the times the page was asked, which shows
    // that an attempt has arrived.
    addEventListener('beforeunload', () => {
      (window as unknown as { vetoes: number }).vetoes++;
    });
  });
}

const vetoes = () => program.page.evaluate(() => (window as unknown as { vetoes: number }).vetoes);
const saveWork = () => program.page.evaluate(() => (window as unknown as { saveWork(): void }).saveWork());

test('the close button asks the page, whose yes ends the program', async () => {
  const { page, display, ended } = program;
  await page.evaluate(async () => {
    const asked: object[] = [];
    Object.assign(window, { asked });
    window.window_callbacks.on((event) => asked.push(event));
    await window.app.setClosePromptReady(true);
  });
  await display.run('wmctrl', '-c', 'Kelvo');
  // One click must bring exactly one question; a second would make the length 2 and the wait could
  // miss it.
  await page.waitForFunction(() => (window as unknown as { asked: object[] }).asked.length === 1);
  // The page may be gone before the call is answered, so its failure is ignored and the exit code
  // decides.
  await page.evaluate(() => window.app.confirmClose()).catch(() => {});
  expect(await ended).toBe(0);
});

test('without a tray the close button minimises for good, and the question speaks of no tray', async () => {
  const { page, display } = program;
  const close = () => display.run('wmctrl', '-c', 'Kelvo');
  await page.evaluate(() => window.app.setClosePromptReady(true));
  await page.getByRole('navigation').waitFor();
  await close();
  await page.getByRole('dialog').getByText(label('layout.minimise'), { exact: true }).click();
  await page.getByText(label('closeSoft.exit')).click();
  await page.getByRole('button', { name: label('word.ok') }).click();
  // The search can print several window ids, one to a line; the last one is used.
  const [id = ''] = (await display.run('xdotool', 'search', '--class', 'kv-term')).split('\n').slice(-1);
  const state = () => display.run('xprop', '-id', id, 'WM_STATE');
  await expect.poll(state).toContain('Iconic');
  await display.run('wmctrl', '-a', 'Kelvo');
  await expect.poll(state).toContain('Normal');
  // No dialog is answered this time, so the window can be minimised only if the first choice was
  // kept.
  await close();
  await expect.poll(state).toContain('Iconic');
  // It came back three milliseconds later.
  await display.run('xdotool', 'sleep', '0.5');
  expect(await state()).toContain('Iconic');
});

test('unsaved work stops a reload, the close button and a quit, until it is saved', async () => {
  const { page, display, ended } = program;
  await page.evaluate(() => window.settings.set('app.system.exitTips', 1));
  await holdUnsavedWork();
  const attempts = [
    () => page.evaluate(() => location.reload()),
    () => display.run('wmctrl', '-c', 'Kelvo'),
    async () => program.process.kill('SIGTERM'),
    async () => {
      // A terminal would take the key for itself.
      await page.evaluate(() => (document.activeElement as HTMLElement | null)?.blur());
      await display.run('xdotool', 'key', 'ctrl+q');
    },
  ];
  // The count is read before each way of leaving, and the attempt is repeated until it has grown,
  // from 0 to at least 1 for the reload. A way that passed the page by would never raise it.
  for (const attempt of attempts) {
    const before = await vetoes();
    // While one refusal is still being taken in, the next wish counts as the same.
    await expect.poll(() => attempt().then(vetoes)).toBeGreaterThan(before);
  }
  // No question of the browser's own stands anywhere.
  expect((await display.run('wmctrl', '-l')).split('\n')).toHaveLength(1);
  await saveWork();
  // The last of the wishes above may be coming true already.
  await page.evaluate(() => window.app.resumeUnload()).catch(() => {});
  expect(await ended).toBe(0);
});
