/*
 * Works the local terminals of the running program by keys and mouse, and checks what the shells
 * print, where the focus is and which processes live on. The tests share one program and run in
 * order, so panes, tabs and window size carry over unless a test begins anew. Commands go to
 * whatever has the focus, and answers are read from the text of a pane. Many of the awaited marks
 * hold a value that the shell has to work out, so the typed line alone can't pass for its output.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { follow } from '../peers/processes';
import { until } from '../peers/until';
import { findBarriers } from './accessibility';
import { label } from './label';
import { makePlainShellDefault } from './plain_shell';
import { beginAnew, letTimePass, type Program, startProgram } from './program';

let program: Program;
beforeAll(async () => {
  program = await startProgram();
  // The default shell is set before the program begins anew, so that the terminal the tests meet
  // is opened with it.
  await makePlainShellDefault(program.page);
  await beginAnew(program.page);
  await program.page
    .getByRole('button', { name: label('word.localTerminal'), exact: true })
    .first()
    .waitFor();
});
afterAll(() => program.stop());

/**
 * Counts only what can be seen: panes of another tab, or those a narrow window hides, are left
 * out. The locator is evaluated afresh at each use.
 */
const panes = () => program.page.locator('.local-terminal-pane:visible');
const tabs = () => program.page.locator('[data-workspace-tab]');

/**
 * Takes no pane: the keys go wherever the focus is. A caller has to have the right pane focused,
 * and several tests use just this to prove where the focus went.
 */
async function run(command: string): Promise<void> {
  await program.page.keyboard.type(command);
  await program.page.keyboard.press('Enter');
}

/** Waits until a pane shows the text; gives what stands in its brackets. */
async function read(text: RegExp, pane = panes().first()): Promise<string> {
  // Kept outside the callback so that the match survives the last try. Text that is still on the
  // screen from before matches too, so callers use new marks or clear the screen first.
  let found: RegExpExecArray | null = null;
  await until(async () => {
    // The terminal can draw blanks as no-break spaces, which a plain space in a pattern wouldn't
    // match.
    found = text.exec((await pane.innerText()).replaceAll('\u00a0', ' '));
    expect(found, String(text)).not.toBeNull();
  });
  // For first=(\d+)\. and a pane showing first=4711. this is 4711; a pattern without brackets
  // gives an empty string.
  return found?.[1] ?? '';
}

/** The system tells once a second or so where a shell is, and not while it runs something. */
const isIn = (directory: string | null) =>
  until(async () => {
    // It is enough that one running session is at the directory. Null waits for a session whose
    // place isn't told, which is how a busy shell shows. A failed listing counts as no sessions,
    // so the wait goes on.
    const sessions = await program.page.evaluate(() => window.localTerminal.listSessions());
    const running = sessions.ok ? sessions.data.filter(({ state }) => state === 'running') : [];
    expect(running.map(({ cwd }) => cwd)).toContain(directory);
  });

test('a shell stands ready at the start, and starts again by Enter after its end, which it tells', async () => {
  await read(/\$ |# /);
  // One shell ends with a status of its own, the other by a signal that no process can catch, so
  // both kinds of end are told and both allow a restart.
  for (const [command, end] of [
    ['exit 3', /退出码：3/],
    ['kill -9 $$', /信号：9/],
  ] as const) {
    await run(command);
    await read(end);
    await letTimePass(program.page);
    await program.page.keyboard.press('Enter');
    // The next command may be typed only when the new shell is connected, or it would have no
    // shell to go to.
    await program.page.getByRole('img', { name: label('word.connected') }).waitFor();
  }
  await run('echo "again=$((40 + 2))"');
  await read(/again=42/);
});

test('several lines are asked about where a shell would run each, also behind tmux', async () => {
  const { page } = program;
  // The second line prints pasted=42 only if a shell runs it: the doubled quotes split the word
  // and the sum isn't worked out yet, so the pasted text itself never matches.
  await page.evaluate(() => navigator.clipboard.writeText('echo one\necho pas""ted=$((6*7))\n'));
  // An editor takes lines as text.
  for (const [name, asks] of [
    ['editor', false],
    ['screen', true],
  ] as const) {
    // The same small shell is copied under two names, so the name of the running program is what
    // differs between the rounds. The escape sequence switches to the alternate screen, as
    // full-screen programs do.
    await run(
      `d=$(mktemp -d); cp "$(command -v dash)" $d/${name}; clear; printf '\\e[?1049h'; PS1='in ${name}: ' $d/${name}`,
    );
    await read(new RegExp(`in ${name}: `));
    await letTimePass(page);
    await page.keyboard.press('Control+V');
    // No dialog is handled for the editor. If one came up, the lines would be held back and the
    // wait for pasted=42 would fail.
    if (asks)
      await page
        .getByRole('dialog')
        .getByRole('button', { name: label('word.paste'), exact: true })
        .click();
    await read(/pasted=42/);
    await run('exit');
    // The variable d belongs to the outer shell, which is back after the exit. The sequence
    // returns to the normal screen, so the next round starts as this one did.
    await run("rm -r $d; printf '\\e[?1049l'; clear");
  }
});

test('a quick command reaches the shell of this machine, also after a reload', async () => {
  const { page } = program;
  // The variable lives only in this shell process. If the reload had started a new shell, the
  // command would print =42 and not quick=42.
  await run('A=quick; clear');
  await page.reload();
  await read(/\$ |# /);
  const quickCommands = page.getByRole('button', { name: label('terminal.commandPane.quickCommand') });
  await quickCommands.click();
  await page
    .getByRole('textbox', { name: label('word.command') })
    .last()
    .fill('echo "$A=$((40 + 2))"');
  await page.getByRole('button', { name: label('sftp.mode.execute') }).click();
  await read(/quick=42/);
  await quickCommands.click();
  // The click gives the keys back to the terminal, which the next test types into at once.
  await panes().first().click();
  await letTimePass(page);
});

test('the keys stay in the pane beside one whose shell takes its time to end', async () => {
  const { page } = program;
  // Ignoring both signals, which the sleep inherits, makes a shell that doesn't end when politely
  // told to.
  await run(`trap '' HUP TERM; echo "deaf=$((40 + 2))"; sleep 999`);
  await read(/deaf=42/);
  await isIn(null);
  await page.keyboard.press('Control+Shift+D');
  await until(async () => expect(await panes().count()).toBe(2));
  await read(/\$ |# /, panes().last());
  await panes().first().click({ button: 'right' });
  await page.getByRole('menuitem', { name: label('word.disconnect') }).click();
  await page.getByRole('button', { name: label('extra.ending.confirm') }).click();
  await panes().last().click();
  // The command is typed in two halves around the appearance of the notice. Only if the notice
  // leaves the focus alone do they join to one line that prints beside=42.
  await page.keyboard.type('echo "be');
  await page.getByText('终端没有按时退出').waitFor();
  await run('side=$((40 + 2))"');
  await read(/beside=42/, panes().last());
  await page.getByRole('button', { name: label('localWorkspace.terminal.forceClose') }).click();
  await page.getByText('终端没有按时退出').waitFor({ state: 'detached' });
  await page.keyboard.press('Control+Shift+W');
  await until(async () => expect(await panes().count()).toBe(1));
});

test('panes are split, left, moved to another tab and closed by keys; each shell stays with its pane', async () => {
  const { keyboard } = program.page;
  // The process number tells one shell from another. The dot behind it makes the pattern wait for
  // the whole number: without it, 47 could be taken from a half-drawn 4711.
  await run('cd /usr/share; clear; echo "first=$$."');
  const first = await read(/first=(\d+)\./);
  // The new pane is to open in the same directory, and the place is reported only now and then. A
  // split before that report could start the second shell elsewhere.
  await isIn('/usr/share');
  await keyboard.press('Control+Shift+D');
  await until(async () => expect(await panes().count()).toBe(2));
  await read(/\$ |# /, panes().last());
  await run('echo "in=$PWD. second=$$."');
  const second = await read(/in=\/usr\/share\. second=(\d+)\./, panes().last());
  expect(second).not.toBe(first);

  // A narrow window shows one at a time.
  await program.page.setViewportSize({ width: 900, height: 700 });
  await until(async () => expect(await panes().count()).toBe(1));
  await keyboard.press('Alt+ArrowLeft');
  await run('echo "still=$$."');
  // The same process number shows that the pane hidden by the narrow window kept its shell.
  expect(await read(/still=(\d+)\./)).toBe(first);
  await program.page.setViewportSize({ width: 1600, height: 900 });
  await until(async () => expect(await panes().count()).toBe(2));
  await keyboard.press('Control+Shift+T');
  await until(async () => expect(await tabs().count()).toBe(2));
  // Goes back from the new tab to the one with the two panes, where the pane to be dragged is.
  await keyboard.press('Control+Shift+Tab');

  await panes().last().hover();
  await program.page.locator('.pane-toolbar .handle:visible').last().dragTo(tabs().last());
  await until(async () => expect(await panes().count()).toBe(2));
  await run('echo "moved=$$."');
  // Nothing is clicked after the drop, so this needs both the focus in the moved pane and its old
  // shell still running there.
  expect(await read(/moved=(\d+)\./, panes().last())).toBe(second);

  const left = follow([first, second].map(Number));
  await keyboard.press('Control+Shift+W');
  await until(async () => expect(await panes().count()).toBe(1));
  // Closing the moved pane ends its shell alone; the first one lives on in the other tab.
  await until(() => expect(left()).toEqual([Number(first)]));
});

test('edges follow the pointer and the terminal keeps the keys; the room of files is there again', async () => {
  const { page } = program;
  // An element without a visible box counts as 0 wide, so a waiting check tries again instead of
  // failing on null.
  const widthOf = async (name: string) => (await page.locator(name).first().boundingBox())?.width ?? 0;
  async function drag(name: string, by: number): Promise<void> {
    const edge = await page.getByRole('separator', { name }).boundingBox();
    if (!edge) throw new Error(`There is no edge ${name}.`);
    await page.mouse.move(edge.x, edge.y + 100);
    await page.mouse.down();
    // Steps in between give the page several pointer moves, as a real drag does, and not one jump.
    await page.mouse.move(edge.x + by, edge.y + 100, { steps: 3 });
    await page.mouse.up();
  }
  await page.keyboard.press('Control+Shift+D');
  await until(async () => expect(await panes().count()).toBe(2));
  await read(/\$ |# /, panes().last());
  const half = await widthOf('.local-terminal-pane:visible');
  await drag('调整分屏大小', -200);
  // A precision of -1 allows a difference of less than 5 pixels: with half at 640, anything
  // between 435 and 445 passes.
  await until(async () => expect(await widthOf('.local-terminal-pane:visible')).toBeCloseTo(half - 200, -1));
  // The shell hears of its new width a moment later.
  await until(async () => {
    // Asked anew on each try, because the shell may still hold the old width. With half at 640 it
    // has to report more than 80 columns. The keys reach it without a click after the drag.
    await run('clear; echo "cols=$COLUMNS. keys=$((40 + 2))"');
    expect(Number(await read(/cols=(\d+)\. keys=42/, panes().last()))).toBeGreaterThan(half / 8);
  });
  await page.keyboard.press('Control+Shift+W');
  await until(async () => expect(await panes().count()).toBe(1));

  const files = '.file-side-panel:visible > .panel';
  await page.getByRole('button', { name: label('word.files'), exact: true }).click();
  await until(async () => expect(await widthOf(files)).toBe(420));
  // The panel lies to the right of its edge, so moving the edge 120 to the left widens it from 420
  // to 540.
  await drag('调整文件面板大小', -120);
  await until(async () => expect(await widthOf(files)).toBe(540));
  const stored = () => page.evaluate(() => window.localFile.getLayoutPreferences());
  await until(async () => expect(await stored()).toMatchObject({ data: { sideWidth: 540 } }));
  await page.getByRole('button', { name: label('word.files'), exact: true }).click();
});

test('files below a terminal close for what a low window has no room for, which then has the keys', async () => {
  const { page } = program;
  const place = (position: 'right' | 'bottom') => {
    const layout = { position, sideWidth: 420, bottomHeight: 280 };
    return page.evaluate((wanted) => window.localFile.setLayoutPreferences(wanted), layout);
  };
  // The layout is stored first and the program begun anew after it, so that it comes up with the
  // files at the bottom.
  await place('bottom');
  await beginAnew(page);
  await read(/\$ |# /);
  await page.setViewportSize({ width: 1280, height: 720 });
  const parts = ['word.files', 'transferTaskPanel.title', 'terminal.commandPane.quickCommand'] as const;
  for (const part of parts) {
    await page
      .locator('.quick-command-bar')
      .getByRole('button', { name: label(part) })
      .click();
    // Checked after each part is opened: whatever else is on show, the terminal keeps at least ten
    // rows.
    await until(async () =>
      expect(await panes().locator('.xterm-rows > *').count()).toBeGreaterThanOrEqual(10),
    );
  }
  // Opening the quick command is what finally leaves no room, so the files give way and its text
  // field has the focus.
  await page.locator('.file-side-panel > .panel').waitFor({ state: 'hidden' });
  await page.locator('.quick-command-bar textarea:focus').waitFor();
  // Window size and layout are put back for the tests that follow.
  await page.setViewportSize({ width: 1600, height: 900 });
  await place('right');
  await beginAnew(page);
  await read(/\$ |# /);
});

test('closing asks before it ends what runs, and opens nothing by itself', async () => {
  const { page } = program;
  expect(await findBarriers(page)).toEqual([]);
  // The shell gives the process number of its background job in $!, which lets the test follow the
  // job itself and not only the pane.
  await run('sleep 999 & echo "job=$!."');
  const job = Number(await read(/job=(\d+)\./));
  await isIn(null);
  await page.keyboard.press('Control+Shift+W');
  await page.getByRole('dialog').getByText('sleep').waitFor();
  // Without this wait the space could still land in the terminal and answer nothing.
  await page.getByRole('dialog').locator(':focus').waitFor();
  // Whoever still types says no.
  await page.keyboard.press('Space');
  // Typed without a click: the refused dialog has to hand the keys back to a shell that still
  // runs.
  await run('echo "kept=$((40 + 2))"');
  await read(/kept=42/);
  const left = follow([job]);
  expect(left()).toEqual([job]);

  await page.getByRole('button', { name: label('localWorkspace.terminal.close') }).click();
  await page.getByRole('button', { name: label('extra.ending.confirm') }).click();
  await until(() => expect(left()).toEqual([]));
  await page
    .locator('.home')
    .getByRole('button', { name: label('word.localTerminal') })
    .click();
  await read(/\$ |# /);
  // Nothing runs in this shell, so it closes without a question, and no tab is opened in its
  // place.
  await page.keyboard.press('Control+Shift+W');
  await until(async () => expect(await tabs().count()).toBe(0));
  expect(await findBarriers(page)).toEqual([]);
  // From the empty window, the first stop of Tab has to be something that opens a terminal on
  // Enter.
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  await read(/\$ |# /);
});

test('the keys stay where the person is when a terminal opens by itself, and when the window changes its width', async () => {
  const { page } = program;
  const button = page.locator('#kv-side button').first();
  // Init scripts run ahead of the page's own on each later load, so this has to be added before
  // the program begins anew.
  await page.addInitScript(() => {
    // Before anything else could have them.
    const reach = new MutationObserver(() => {
      const first = document.querySelector<HTMLElement>('#kv-side button');
      first?.focus();
      // The button may not take the focus on the first try, so the observer stays until it has. It
      // must stop then, or each later change of the page would pull the focus back.
      if (first && document.activeElement === first) reach.disconnect();
    });
    reach.observe(document, { childList: true, subtree: true });
  });
  await beginAnew(page);
  await read(/\$ |# /);
  await button.and(page.locator(':focus')).waitFor();

  await page
    .getByRole('button', { name: label('transferTaskPanel.title') })
    .first()
    .focus();
  await page.keyboard.press('Enter');
  // The focus is part of the selector, so the count at the end is 1 only if the panel itself still
  // has it after both changes of width.
  const panel = page.locator('#local-transfer-panel:focus');
  await panel.waitFor();
  for (const width of [900, 1600]) {
    await page.setViewportSize({ width, height: 700 });
    await until(async () => expect(await page.evaluate(() => innerWidth)).toBe(width));
    await read(/\$ |# /);
  }
  expect(await panel.count()).toBe(1);
});
