/*
 * Drives one terminal window that is connected to a real SSH server, through keys, mouse and
 * clipboard, and reads the result from the drawn rows, the clipboard or files in the server's
 * home. The tests share one connection and its shell: each begins by typing clear, so the one
 * before must have left a prompt and the focus in the terminal. Output comes late, so run only
 * types, and shows waits until the screen matches. Many tests rely on escape sequences that a
 * program prints to change the terminal's mode.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { accessByKey, PROMPT, type SshServer, startSshServer } from '../peers/sshd';
import { until } from '../peers/until';
import { label } from './label';
import { letTimePass, type Program, startProgram } from './program';

let program: Program;
let server: SshServer;

beforeAll(async () => {
  [program, server] = await Promise.all([
    startProgram(),
    startSshServer({ config: ['SetEnv LANG=C.UTF-8'] }),
  ]);
  server.trustIn(program.dataDir);
  const { page } = program;
  await page.evaluate(
    (access) => window.terminal.add({ ...access, name: 'my server', osType: 0 }),
    accessByKey(server),
  );
  // The host was added past the page's own form, so the page is loaded anew before it is looked
  // for in the list.
  await page.evaluate(() => location.reload());
  await page.getByText('my server').dblclick();
  await shows(PROMPT.trim());
});
afterAll(() => Promise.all([program.stop(), server.stop()]));

beforeEach(async () => {
  await run('clear');
});

/**
 * Only the rows of the terminal in sight. Blanks may be drawn as non-breaking ones, which would
 * not match the plain blanks in the tests.
 */
const screen = async () =>
  (await program.page.locator('.xterm-rows:visible').innerText()).replaceAll('\u00a0', ' ');
const shows = (text: string | RegExp) => until(async () => expect(await screen()).toMatch(text));
/**
 * Blanks at the end are cut, so toContain can look for a whole line, not a part of one.
 */
const lines = async () => (await screen()).split('\n').map((line) => line.trimEnd());

/** The terminal draws its rows anew at any moment: a text that has just gone is found again. */
const point = (act: 'hover' | 'click' | 'dblclick', text: Locator, options = {}) =>
  until(() => text[act]({ force: true, ...options }));

/**
 * Types into whatever has the focus. The commands break the words they print with quotes, as in
 * rea""dy: the echo of the command then doesn't match "ready", and only its output does.
 */
async function run(command: string): Promise<void> {
  await program.page.keyboard.type(command);
  await program.page.keyboard.press('Enter');
}

async function paste(text: string): Promise<void> {
  await program.page.evaluate((copied) => navigator.clipboard.writeText(copied), text);
  await program.page.keyboard.press('Control+V');
}

test('a pasted megabyte arrives byte for byte, except that line ends become Enter', async () => {
  // With three bytes for the Chinese character this makes 1,068,890 bytes.
  const text = Array.from({ length: 36_000 }, (_, at) => `line ${at} with 字 and \t tab\n`).join('');
  const file = join(server.home, 'pasted');
  // The second pair shows that a CR and LF together become a single Enter, not two.
  for (const [pasted, arrived] of [
    [text, text.replaceAll('\n', '\r')],
    ['one\r\ntwo\nthree\r\n', 'one\rtwo\rthree\r'],
  ] as const) {
    // In raw mode the line ends reach head unchanged and nothing is echoed. The count is in bytes,
    // as head takes it; if one were missing, head would go on waiting and "done" would not appear.
    await run(
      `stty raw -echo; echo rea""dy; head -c ${Buffer.byteLength(arrived)} > pasted; stty sane; echo do""ne`,
    );
    await shows('ready');
    await paste(pasted);
    await program.page.getByRole('button', { name: label('word.paste'), exact: true }).click();
    await shows('done');
    // Compared outside of expect, so that a failure reports false and not a megabyte of text.
    expect(readFileSync(file, 'utf8') === arrived).toBe(true);
    await run('clear');
  }
});

test('no way to paste runs a line by itself', async () => {
  const { page, display } = program;
  // Copied from a page, it can hold an unseen Ctrl+C.
  const pasted = 'echo \x03pas""ted-$((6*7))\necho sec""ond\n';
  // The line end after the second line doesn't count as a third.
  const question = page.getByRole('dialog', { name: '粘贴 2 行文字？' });
  const byMenu = async () => {
    await page.locator('.xterm-screen:visible').click({ button: 'right' });
    await page.getByRole('menuitem', { name: label('word.paste'), exact: true }).click();
  };
  const byMouse = async () => {
    // xclip reads its input to the end and then keeps the selection from the background. Its exit
    // therefore means that there is something to paste.
    const owner = spawn('xclip', ['-selection', 'primary'], {
      env: { ...process.env, DISPLAY: display.name },
    });
    owner.stdin.end(pasted);
    await once(owner, 'exit');
    await page.locator('.xterm-screen:visible').click({ button: 'middle' });
  };
  const byKeys = ['Control+V', 'Control+Shift+V', 'Shift+Insert'].map(
    (keys) => () => page.keyboard.press(keys),
  );
  const ways = [...byKeys, byMenu, byMouse];
  // The keys and the menu read the clipboard, which is set once for all; the middle button reads
  // the primary selection that byMouse fills.
  await page.evaluate((copied) => navigator.clipboard.writeText(copied), pasted);
  for (const [at, way] of ways.entries()) {
    await run('seq 99');
    await shows(/^99 *\ntester/m);
    await letTimePass(page);
    // Wherever one is reading, what comes into the line is seen.
    await page.keyboard.press('Control+Shift+Home');
    await way();
    // The quotes are still in the text, so it stands in the line and has not been run.
    await shows(/echo sec""ond/);
    await page.keyboard.press('Control+C');
    await run(`clear; echo n""ext-${at}`);
    await shows(`next-${at}`);
    // The shell would have worked out 6*7, so "pasted-42" can only be output, never the pasted
    // text itself.
    expect(await screen()).not.toMatch(/pasted-42/);
  }

  // This one doesn't know pasting.
  await run('dash');
  await shows(/^\$/m);
  for (const way of ways) {
    await letTimePass(page);
    await way();
    await question.waitFor();
    await question.getByText('sec""ond').waitFor();
    // Whoever types on says no.
    if (way === byMouse) await question.getByRole('button', { name: label('word.cancel') }).click();
    else await question.locator(':focus', { hasText: label('word.cancel') }).press('Space');
    await question.waitFor({ state: 'detached' });
  }
  // Every way was refused with Cancel, so nothing may have run.
  expect(await screen()).not.toMatch(/pasted-42/);
  await letTimePass(page);
  await page.keyboard.press('Control+V');
  await question.getByRole('button', { name: label('word.paste') }).click();
  await shows(/second/);
  await run('exit');

  // An editor takes lines as text, but what only shows another shell passes them on.
  for (const [name, asks] of [
    ['editor', false],
    ['screen', true],
    ['ssh', true],
  ] as const) {
    // The same shell runs under three names, so only its name can make the difference. The
    // sequence 1049h switches to the second screen, as a full-screen program does.
    await run(`cp "$(command -v dash)" ${name}; printf '\\e[?1049h'; ./${name}`);
    await shows(/^\$/m);
    await letTimePass(page);
    await page.keyboard.press('Control+V');
    // For "editor" the text must arrive without the question; the other two wait for the answer
    // first.
    if (asks) await question.getByRole('button', { name: label('word.paste') }).click();
    await shows(/second/);
    await run('exit');
    await run("printf '\\e[?1049l'; clear");
  }
});

test('the shell knows the size of its terminal, and a line feed alone keeps the column', async () => {
  const { display, page } = program;
  const id = await display.run('xdotool', 'search', '--onlyvisible', '--class', 'kv-term');
  // Counted before the window shrinks, as a mark that the resize has reached the page.
  const before = await page.locator('.xterm-rows:visible > div').count();
  await display.run('xdotool', 'windowsize', '--sync', id, '1100', '700');
  await until(async () =>
    expect(await page.locator('.xterm-rows:visible > div').count()).toBeLessThan(before),
  );
  const rows = await page.locator('.xterm-rows:visible > div').count();
  // stty prints rows and then columns, so the number is looked for at the start. The loop ends
  // only when the new size has come through to the remote shell.
  await run(`until stty size | grep "^${rows} "; do sleep 0.1; done; echo fit""ted`);
  await shows('fitted');
  // Without onlcr a line feed moves down but not to the left, so "two" begins in the fourth
  // column, behind three blanks.
  await run('clear; stty -onlcr; printf "one\\ntwo"; stty onlcr; echo');
  await shows(/one\n {3}two/);
});

test('Ctrl+C copies what is selected, and otherwise interrupts', async () => {
  const { page } = program;
  // The sleep gives the second Ctrl+C something to interrupt, and "over" would appear if it had
  // ended by itself.
  await run('echo wor""d; sleep 1000; echo over');
  await shows('word');
  await point('dblclick', page.getByText('word', { exact: true }));
  await page.keyboard.press('Control+C');
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe('word');
  // The shell's terminal echoes ^C for an interrupt, so its absence shows that the first one was
  // kept for copying.
  expect(await screen()).not.toContain('^C');
  await page.keyboard.press('Control+C');
  await shows(/\^C/);
  expect(await lines()).not.toContain('over');
});

test('a double click takes a Chinese path whole that goes over several lines', async () => {
  const { page } = program;
  const row = (text: string) => page.locator('.xterm-rows:visible > div', { hasText: text }).last();
  // One of the two leaves a cell empty at the end of each line.
  for (const top of ['/srv/', '/data/']) {
    // The wide characters take two columns each and begin after five or six columns. With an even
    // width the first path can't fill its first row, with an odd one the second.
    const path = `${top}${'记录'.repeat(90)}/end`;
    writeFileSync(join(server.home, 'path'), `${path}\n`);
    await run('clear; cat path');
    // Clicked once in the last row and once in the first, so the selection must grow in both
    // directions. The clipboard is emptied before, or the earlier copy would pass.
    for (const part of ['/end', top]) {
      await page.evaluate(() => navigator.clipboard.writeText(''));
      await point('dblclick', row(part), { position: { x: 5, y: 5 } });
      await page.keyboard.press('Control+C');
      await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe(path);
    }
  }
});

test('all text is copied with its long lines whole, also after a rectangle was selected', async () => {
  const { page } = program;
  // 396 characters, which the terminal has to wrap; the copy must not contain the breaks made for
  // the screen.
  const long = 'long'.repeat(99);
  await run(`clear; echo ${long}; echo end""ed`);
  await shows('ended');
  const place = await page.locator('.xterm-screen:visible').boundingBox();
  const [x, y] = [place?.x ?? 0, place?.y ?? 0];
  // Dragging with Alt selects a rectangle. Selecting all afterwards must go back to whole lines
  // and not keep that shape.
  await page.keyboard.down('Alt');
  await page.mouse.move(x + 50, y + 5);
  await page.mouse.down();
  await page.mouse.move(x + 90, y + 50);
  await page.mouse.up();
  await page.keyboard.up('Alt');
  await page.keyboard.press('Control+Shift+A');
  await page.keyboard.press('Control+C');
  // The empty rows below the last line are no text.
  await expect
    .poll(() => page.evaluate(() => navigator.clipboard.readText()))
    .toBe(`${long}\nended\n${PROMPT}`);
});

test('the middle button pastes all that was selected while the terminal scrolled', async () => {
  const { page, display } = program;
  await run('clear; seq 300');
  await shows(/^300 *\ntester/m);
  const place = await page.locator('.xterm-screen:visible').boundingBox();
  const [x, y] = [place?.x ?? 0, place?.y ?? 0];
  await page.mouse.move(x + 1, y + 100);
  await page.mouse.down();
  await page.mouse.move(x + 1, y + 50);
  // Above the upper edge the terminal scrolls while the button is held. It is released only when 1
  // and 2 are in sight, so the selection reaches far beyond one screen.
  await page.mouse.move(x + 1, y - 30);
  await shows(/^1 *\n2 *\n/m);
  await page.mouse.up();
  // A line above the 1 may be included, and the end must lie beyond 200, which was out of sight
  // when the button was released.
  await expect
    .poll(() => display.run('xclip', '-out', '-selection', 'primary'))
    .toMatch(/^(?:.*\n)?1\n2\n.*\n200\n/s);
});

test('the key for a menu opens the one of the terminal, and the shell gets nothing of it', async () => {
  const { page } = program;
  await run('echo wor""d');
  await shows('word');
  await page.keyboard.press('Shift+F10');
  // The menu is open at this point. If the x went to the shell as well, it would remain behind the
  // prompt after clearing.
  await page.keyboard.type('x');
  await page.getByRole('menuitem', { name: label('word.clearScreen') }).press('Enter');
  await until(async () => expect((await screen()).trim()).toBe(PROMPT.trim()));
});

test('the cursor blinks in a window that is otherwise at rest, also on a colour of its own', async () => {
  const { page } = program;
  // Prints three letters on red and goes back two columns, so the cursor stands on the e and has
  // red beneath it.
  await run("printf '\\e[48;2;200;0;0mred\\e[2D'; sleep 1000");
  const cursor = page.locator('.xterm-cursor-blink:visible');
  const ground = () => cursor.evaluate((element) => getComputedStyle(element).backgroundColor);
  await expect.poll(ground).toBe('rgb(120, 115, 229)');
  const isMoving = () => document.getAnimations().some(({ playState }) => playState === 'running');
  // No running animation is allowed, though the checks around it see the colour go from cursor to
  // ground and back.
  expect(await page.evaluate(isMoving)).toBe(false);
  await expect.poll(ground).toBe('rgb(200, 0, 0)');
  await expect.poll(ground).toBe('rgb(120, 115, 229)');
  await page.keyboard.press('Control+C');
});

test('a terminal out of sight draws nothing, and has its rows and selection in place when it is back', async () => {
  const { page } = program;
  // Waits for a file before it prints, so the output can be released when another terminal is in
  // front.
  const scroll = 'until [ -e unseen ]; do sleep 0.1; done; seq 9';
  // The terminal answers what it is asked once it has read all that came before.
  await run(`clear; seq $((LINES-5)); echo mar""ked; ${scroll}; read -srd R -p $'\\e[6n'; touch scrolled`);
  const marked = page.locator('.xterm-rows:visible > div').filter({ hasText: /^marked\s*$/ });
  const selected = page.locator('.xterm-selection > div:visible');
  await point('dblclick', marked.getByText('marked'));
  const before = await selected.boundingBox();
  // A handle to this very element: the locator asks for what is visible and would find the new
  // terminal's rows instead.
  const rows = await page.locator('.xterm-rows:visible').elementHandle();

  await page.keyboard.press('Control+Shift+T');
  await shows(/^tester\$\s*$/);
  // The counter stays in the page and the handle refers to it, so jsonValue reads its later state.
  const drawn = await rows?.evaluateHandle((element) => {
    const seen = { changes: 0 };
    new MutationObserver(({ length }) => {
      seen.changes += length;
    }).observe(element, { childList: true, subtree: true });
    return seen;
  });
  writeFileSync(join(server.home, 'unseen'), '');
  // The file is made only after the hidden terminal has answered the position query, and so has
  // taken in the nine lines before it.
  await until(() => expect(existsSync(join(server.home, 'scrolled'))).toBe(true));
  // Two frames give a postponed drawing the time to show up in the counter.
  await page.evaluate(() => new Promise((next) => requestAnimationFrame(() => requestAnimationFrame(next))));
  expect(await drawn?.jsonValue()).toEqual({ changes: 0 });

  await page.keyboard.press('Control+Shift+W');
  await shows(/marked *\n1 *\n.*\n9 *\ntester\$/s);
  const after = await selected.boundingBox();
  // The new lines have pushed the text up. The selection must have moved with it and lie within
  // half a pixel of the marked row.
  expect(after?.y).toBeLessThan(before?.y ?? 0);
  expect(after?.y).toBeCloseTo((await marked.boundingBox())?.y ?? 0, 0);
});

test('whatever stands on a line, its later columns stay in place', async () => {
  const { page } = program;
  // Plain, wide, composed and joined characters, flags and a combining accent: cases where the
  // drawn width can differ from the columns counted.
  const texts = ['plain', '你好，，世界。“好”', '👍🏽 👩🏽‍🚀', '👨‍👩‍👧 🇩🇪🇯🇵', 'e\u0301 ⚠\ufe0f'];
  await run(`for text in ${texts.map((text) => `'${text}'`).join(' ')}; do
    printf '%s\\e[40G\\e[31m|\\e[m\\n' "$text"; done`);
  // The red bar is set at column 40 by an escape sequence, whatever the text before it took up.
  // The colour gives it a span of its own, whose place can be measured.
  const marks = page.locator('.xterm-rows span:visible', { hasText: /^\|$/ });
  await expect.poll(() => marks.count()).toBe(texts.length);
  const places = await marks.evaluateAll((all) => all.map((mark) => mark.getBoundingClientRect().x));
  expect(Math.max(...places) - Math.min(...places)).toBeLessThan(1);
});

test('a program that asks for the mouse in the old way hears of a click', async () => {
  await run('stty raw -echo; printf "\\e[?1000hrea""dy"; head -c 12 > click; printf "\\e[?1000l"; stty sane');
  await shows('ready');
  await program.page.locator('.xterm-screen:visible').click({ position: { x: 1, y: 1 } });
  // Each report is ESC [ M and three bytes, each 32 above its value: a blank for the left button,
  // # (3) for its release, and ! for column 1 and row 1. Two reports of six bytes fill the 12 that
  // head waits for.
  await until(() => expect(readFileSync(join(server.home, 'click'), 'latin1')).toBe('\x1b[M !!\x1b[M#!!'));
});

test('a program that takes the mouse hears nothing of the buttons that paste and open the menu', async () => {
  const { page, display } = program;
  const owner = spawn('xclip', ['-selection', 'primary'], { env: { ...process.env, DISPLAY: display.name } });
  owner.stdin.end('pasted');
  await once(owner, 'exit');
  // The %q prints control characters in escaped form, so a mouse report among the keys would show
  // beside "pasted".
  await run('printf "\\e[?1000hrea""dy"; read -rs keys; printf "\\e[?1000l\\n%q\\n" "$keys"');
  await shows('ready');
  const terminal = page.locator('.xterm-screen:visible');
  await terminal.click({ button: 'right' });
  await page.getByRole('menuitem', { name: label('word.clearScreen') }).press('Escape');
  await letTimePass(page);
  await terminal.click({ button: 'middle' });
  await letTimePass(page);
  await page.keyboard.press('Enter');
  await shows(/^pasted *$/m);
});

// Each row gives a name, the mouse modes that are left switched on, and the act that should bring
// the terminal back to its normal screen.
test.each([
  ['click', '\\e[?1000h\\e[?1006h', () => program.page.locator('.xterm-screen:visible').click()],
  ['turn of the wheel', '', () => program.page.mouse.wheel(0, -100)],
  ['wish for a clear screen', '', () => program.page.keyboard.press('Control+Shift+L')],
])(
  'what a killed program has left goes with the first %s, which puts nothing into the line',
  async (_name, mouse, act) => {
    await run(`echo be""fore; printf "\\e[?1049h${mouse}\\e[Hkil""led\\n"`);
    await shows('killed');
    // Half a command is in the line when the act happens. It prints "fine" after Enter only if it
    // has survived and nothing was put in behind it.
    await program.page.keyboard.type('echo fi""ne ');
    await shows('fi""ne');
    await act();
    await shows(/^before *\nkilled *\ntester/m);
    await program.page.keyboard.press('Enter');
    await shows(/^fine *$/m);
  },
);

test('a program that has the screen for itself keeps it, and gets the keys that it knows', async () => {
  const { page } = program;
  // Reads up to a full stop without echo and then prints in escaped form what arrived.
  await run('printf "\\e[?1049hrea""dy\\n\\n"; read -rsd. keys; printf "\\e[?1049l%q\\n" "$keys"');
  await shows('ready');
  for (const key of ['Control+Shift+L', 'F2', 'Alt+ArrowLeft', 'Control+/']) await page.keyboard.press(key);
  expect(await screen()).toContain('ready');
  await page.keyboard.press('.');
  // F2, Alt+Left and Ctrl+/ in this order. Ctrl+Shift+L leaves no trace, since it belongs to the
  // terminal and does nothing while a program has the screen.
  await shows("$'\\EOQ\\E[1;3D\\037'");
});

test("a program's link shows where it leads, and opens outside by Ctrl and a click", async () => {
  const { page } = program;
  const opened: string[] = [];
  // Takes the place of the function that opens addresses, so no browser starts. The length that
  // push returns is above 0, which gives ok: true.
  await page.exposeFunction('noteOpened', (address: string) => ({ ok: opened.push(address) > 0 }));
  await page.evaluate(() => Object.assign(window.utils, { openUrl: Reflect.get(window, 'noteOpened') }));
  await run("printf '\\e]8;;https://example.invalid/x\\e\\\\li''nk\\e]8;;\\e\\\\\\n'");
  const link = page.getByText('link', { exact: true });
  await point('hover', link);
  await page.getByTitle('https://example.invalid/x').waitFor();
  await point('click', link);
  // A plain click must open nothing.
  expect(opened).toEqual([]);
  await point('click', link, { modifiers: ['Control'] });
  await expect.poll(() => opened).toEqual(['https://example.invalid/x']);
});

test('a quick command of two lines runs in a shell that knows no bracketed paste', async () => {
  const { page } = program;
  await run('dash');
  await shows(/^\$/m);
  await page.getByRole('button', { name: label('terminal.commandPane.quickCommand') }).click();
  await page.getByRole('textbox').last().fill('echo fir""st\necho sec""ond');
  await page.getByRole('button', { name: label('sftp.mode.execute') }).click();
  await shows(/second/);
  expect(await lines()).toContain('first');
  // The shell would complain like this if marks of a bracketed paste had come in as part of a
  // command.
  expect(await screen()).not.toContain('not found');
  await page.locator('.xterm-screen:visible').click();
  await run('exit');
});

test('a quick command joins nothing that is typed before or behind it, and answers no question', async () => {
  const { page } = program;
  // Four unfinished states: a command with more to come, a continued line, a pending Escape, and
  // an open quote.
  const half = ['touch bad ', 'touch bad \\\n', 'touch bad \x1b', "touch bad '\n"];
  await page
    .getByRole('textbox', { name: label('word.command') })
    .last()
    .fill('cd /tmp\necho do""ne >> "$HOME/joined"\ncd');
  for (const [at, typed] of half.entries()) {
    await page.locator('.xterm-screen:visible').click();
    for (const key of typed)
      await page.keyboard.press(key === '\x1b' ? 'Escape' : key === '\n' ? 'Enter' : key);
    await page.getByRole('button', { name: label('sftp.mode.execute') }).click();
    // While the line is still being emptied.
    await page.locator('.xterm-screen:visible').click();
    await page.keyboard.type('touch bad ');
    const joined = join(server.home, 'joined');
    // One more "done" for each round shows that the command ran exactly once, neither swallowed by
    // the unfinished line nor repeated.
    await until(() => expect(readFileSync(joined, 'utf8')).toBe('done\n'.repeat(at + 1)));
  }
  // The quick command ends with cd, so the shell is back in its home, where a touch that ran by
  // mistake would have left this file.
  expect(existsSync(join(server.home, 'bad'))).toBe(false);

  await page.keyboard.press('Control+C');
  // Here read waits for an answer. The quick command must not be sent as one, and a message
  // appears instead.
  await run('read -p "Delete all? " answer; echo "given=[$answer]"');
  await shows(/Delete all\?\s*$/m);
  await page.getByRole('button', { name: label('sftp.mode.execute') }).click();
  await page.getByText(label('localWorkspace.terminal.noCommandTarget')).waitFor();
  await page.locator('.xterm-screen:visible').click();
  // Copied with its line's end, an answer still waits for Enter.
  await paste('no\n');
  await shows(/all\? no\s*$/m);
  await page.keyboard.press('Enter');
  await shows('given=[no]');
});

test('a large paste without echo ends nothing', async () => {
  await run('stty -echo; echo rea""dy; wc -c; stty echo');
  await shows('ready');
  // 100 bytes 4000 times, the 400000 that wc has to count.
  await program.page.evaluate(() => navigator.clipboard.writeText(`${'x'.repeat(99)}\n`.repeat(4000)));
  // Right behind another paste it would count as the same one.
  await letTimePass(program.page);
  await program.page.keyboard.press('Control+V');
  await program.page.getByRole('button', { name: label('word.paste'), exact: true }).click();
  // Sent right behind the paste. It ends the input, so if it overtook any of the text the count
  // would be too low.
  await program.page.keyboard.press('Control+D');
  await shows(/400000/);
});

// PPID is the parent of the login shell, so killing it drops the connection without notice while
// cat still holds the second screen with the mouse switched on.
test('after a line that dropped in an editor, Enter gives a plain new terminal', async () => {
  // What an editor does first: a screen of its own, and the mouse.
  await run('(sleep 2; kill -9 $PPID) & printf "\\e[?1049h\\e[?1000h\\e[Htext""\\n"; cat');
  await shows(/^text$/m);
  await shows('按回车键重试');
  // What stood in the editor can still be copied.
  await point('dblclick', program.page.getByText('text', { exact: true }));
  await program.page.keyboard.press('Control+C');
  await expect.poll(() => program.page.evaluate(() => navigator.clipboard.readText())).toBe('text');
  await letTimePass(program.page);
  await program.page.keyboard.press('Enter');
  await program.page.keyboard.type('echo fi""ne\n');
  // The new shell gets the typed command and nothing else, and its output stands below the notice.
  await shows(/重试.*\n+tester\$ echo fi""ne *\nfine *\ntester\$/);
  // With mouse reports still on, the wheel would go to the shell. It has to scroll, back to the
  // text the editor had left.
  await program.page.mouse.wheel(0, -1000);
  await shows(/^text$/m);
});
