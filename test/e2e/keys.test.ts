/*
 * Drives one running program by keyboard and mouse against an SSH server and a scripted one. Where
 * the keys went is read from files in the server's home, from the text the scripted server
 * received, or from the element that has the focus. The tests share the program, its open tabs and
 * panes, and the settings in the script, so they depend on their order: the first one accepts the
 * scripted server's key, and the one about files beside the terminals returns to a pane that the
 * test before it left behind.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { chownSync, existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { PASSWORD, type Script, type ScriptedServer, startScriptedServer } from '../peers/scripted_ssh';
import { startSlowLine } from '../peers/slow_line';
import { accessByKey, accessTo, type SshServer, startSshServer } from '../peers/sshd';
import { label } from './label';
import { beginAnew, compose, letTimePass, type Program, startProgram, stopTime } from './program';

/** Where keys end up when something else happens on the page while a person types. */
let program: Program;
let page: Page;
let server: SshServer;
let changing: ScriptedServer;
/** What has come to the shells of the scripted server. */
let received = '';
/** A picture. */
const DOT = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);
/**
 * The greeting is read whenever a shell opens, so a test can change it for the next shell without
 * a new server. What all the shells receive is joined into one text, which is why a test that
 * compares the whole of it may have to empty it first.
 */
const script: Script & { greeting?: string } = {
  shell(channel) {
    channel.write(script.greeting ?? 'ready> ');
    channel.on('data', (text: Buffer) => {
      received += text;
    });
  },
};

beforeAll(async () => {
  [server, changing, program] = await Promise.all([
    startSshServer(),
    startScriptedServer(script),
    startProgram(),
  ]);
  page = program.page;
  // Done before the first connection, and for this server alone: the scripted one has to stay
  // unknown, or the first test would get no question about its key.
  server.trustIn(program.dataDir);
  await page.evaluate(
    async ([work, other, homeDir]) => {
      await window.terminal.add({ ...work, name: '工作机', osType: 0, homeDir });
      await window.terminal.add({ ...other, name: '换密码', osType: 0 });
    },
    [accessByKey(server), accessTo(changing), server.home] as const,
  );
});
afterAll(async () => {
  await Promise.all([program.stop(), server.stop(), changing.close()]);
});

const openHost = (name: string) => page.getByRole('treeitem', { name }).dblclick();
const card = (name: string) => page.locator('#kv-header .tab-card', { hasText: name });
/**
 * Limited to panes on screen, since a tab in the background may hold the same text.
 */
const paneWith = (text: string) => page.locator('.pane:visible').filter({ hasText: text });

/** Types into whatever has the focus, and waits until some terminal on screen shows the answer. */
async function run(command: string, answer: string): Promise<void> {
  await page.keyboard.type(`${command}\n`);
  // The terminal also shows the command as it was typed, so the answer should not occur in the
  // command. With `echo named-$((6*7))`, the text named-42 can only come from a shell that did the
  // sum.
  await paneWith(answer).waitFor();
}

test('what is typed blind while a server’s key is in question reaches no shell', async () => {
  await openHost('换密码');
  await page.getByRole('button', { name: label('trust.unknown.trust') }).waitFor();
  // Enter must not answer the question either: the button has to be there still for the click that
  // follows.
  await page.keyboard.type('secret\n');
  await page.getByRole('button', { name: label('trust.unknown.trust') }).click();
  await paneWith('ready>').waitFor();
  await page.keyboard.type('ls\n');
  // Enter reaches a shell as a carriage return. Had the blind text come through, it would stand in
  // front of this and the two would never be equal.
  await expect.poll(() => received).toBe('ls\r');
});

test('a new terminal gets all that is typed for it, from the first key', async () => {
  const typed = join(server.home, 'typed');
  const ways = [
    () => openHost('工作机'),
    () => page.getByRole('button', { name: label('terminal.addTab.terminal') }).click(),
    () => page.keyboard.press('Control+Shift+D'),
  ];
  // There is no wait between opening and typing, as the first keys are the ones at risk. Each
  // round appends its number as a line of its own. Until the file exists the poll gets false,
  // which fails the match and is tried again.
  for (const [at, open] of ways.entries()) {
    await open();
    await page.keyboard.type(`echo ${at} >> typed\n`);
    await expect
      .poll(() => existsSync(typed) && readFileSync(typed, 'utf8'))
      .toMatch(new RegExp(`^${at}$`, 'm'));
  }
  // Closes the two terminals that the second and third way opened, so the one from the first is in
  // front again.
  for (const _ of ways.slice(1)) await page.keyboard.press('Control+Shift+W');
  await paneWith('echo 0').waitFor();
});

/** Until it is told to, the scripted server answers no login. */
function holdLogins(): () => void {
  // A promise runs its function at once, so by the return this variable holds the real way to
  // resolve it. Once resolved it stays so, and later logins pass until the next call puts a new
  // promise in place.
  let answer = () => {};
  script.held = new Promise((done) => {
    answer = done;
  });
  return answer;
}

test('what was typed for a shell is no answer to the question that comes in its place', async () => {
  script.greeting = 'Your password has expired.\r\nNew password: ';
  received = '';
  await card('换密码').click();
  await stopTime(page);
  // Held back so that the first line is surely typed before there is any shell or question to take
  // it.
  const answer = holdLogins();
  await page.getByRole('button', { name: label('terminal.addTab.terminal') }).click();
  try {
    await page.keyboard.type('ls -la\n');
    answer();
    await paneWith('New password:').waitFor();
    // The second line comes when the question is already on screen, but before any time has been
    // let pass. It has to be dropped like the first; only what follows letTimePass counts as an
    // answer, which leaves `better` alone.
    await page.keyboard.type('ls -la\n');
    await letTimePass(page);
    await page.keyboard.type('better\n');
    await expect.poll(() => received).toBe('better\r');
  } finally {
    // Runs after a failure too: later tests wait for the usual greeting, and this terminal would
    // otherwise stay open in front of them.
    await page.keyboard.press('Control+Shift+W');
    await page.getByRole('button', { name: label('extra.ending.confirm') }).click();
    script.greeting = undefined;
  }
});

/** Opens a terminal whose login is refused once the given way says so. */
async function openRefused(): Promise<() => void> {
  // The server now expects another password than the saved one, so the login will fail. Logins are
  // counted before the click, so the wait ends only when a new one has arrived. On return that
  // login is still unanswered, and the caller decides when the refusal comes.
  const answer = holdLogins();
  script.password = 'changed';
  await card('换密码').click();
  const before = changing.logins.length;
  await page.getByRole('button', { name: label('terminal.addTab.terminal') }).click();
  await expect.poll(() => changing.logins.length).toBeGreaterThan(before);
  return answer;
}

test('a refused login asks for another one, and takes no key for it until it is told to', async () => {
  const form = page.getByRole('dialog', { name: label('terminal.monitor.failed.authAction') });
  const password = form.getByLabel(label('word.password'), { exact: true });
  let answer = await openRefused();
  answer();
  await form.waitFor();
  await page.keyboard.type('ls -la\n');
  // The form opens with the saved password in its field. An unchanged value shows that the line
  // typed blind did not end up there.
  expect(await password.inputValue()).toBe(PASSWORD);
  // Without an answer the refused tab goes. A command for it doesn't run in the one behind it.
  received = '';
  // This key hands the keyboard to the form, so that Escape then reaches it and dismisses it.
  await page.keyboard.press('Control+F6');
  await page.keyboard.press('Escape');
  await paneWith('ready>').waitFor();
  await form.waitFor({ state: 'hidden' });
  // Meant for the tab that has just gone. The shell behind it may take keys only after the click,
  // so `ls` has to be all it receives.
  await page.keyboard.type('rm -r cache\n');
  await paneWith('ready>').click();
  await page.keyboard.type('ls\n');
  await expect.poll(() => received).toBe('ls\r');

  answer = await openRefused();
  await card('工作机').click();
  // The command is typed in two halves, one before the form appears and one after. The answer
  // refused-42 needs both of them in the same shell.
  await page.keyboard.type('echo refu');
  answer();
  await form.waitFor();
  await run('sed-$((6*7))', 'refused-42');
  expect(await password.inputValue()).toBe(PASSWORD);

  // Now the form has been given the keys, and the word typed has to match the password that
  // openRefused set on the server.
  await page.keyboard.press('Control+F6');
  await page.keyboard.type('changed\n');
  await form.waitFor({ state: 'hidden' });
  // The scripted server sends nothing but its greeting, so a computed answer shows that the keys
  // went back to the other host's shell.
  await run('echo back-$((7*7))', 'back-49');
});

test('the pane that had the keys has them again after a visit to another screen', async () => {
  await page.keyboard.press('Control+Shift+D');
  await expect.poll(() => paneWith('tester$').count()).toBe(2);
  await paneWith('tester$').first().click();
  // Each pane's shell gets its own value of A. After the visit elsewhere, `echo $A-2` therefore
  // tells which pane was typed into: left-2 for the first, right-2 for the last.
  await run('A=left; echo $A-1', 'left-1');
  await page.getByRole('button', { name: label('header.command') }).click();
  await page.getByRole('button', { name: label('word.terminal'), exact: true }).click();
  await run('echo $A-2', 'left-2');
  await paneWith('tester$').last().click();
  await run('A=right; echo $A-1', 'right-1');
  await page.getByRole('button', { name: label('header.command') }).click();
  await page.getByRole('button', { name: label('word.terminal'), exact: true }).click();
  await run('echo $A-2', 'right-2');
});

test('what is typed into a file beside the terminals goes on there after a visit elsewhere, never in the shell', async () => {
  const file = join(server.home, 'notes.txt');
  writeFileSync(file, 'one');
  // The test process created the file; it is handed to the owner of the home folder so that the
  // account logged in there can save it.
  chownSync(file, statSync(server.home).uid, statSync(server.home).gid);
  const files = page.locator('.sftp-explorer:visible');
  await files.getByRole('button', { name: label('word.refresh') }).click();
  await files.getByText('notes.txt').dblclick();
  await page.locator('.ace_line:visible', { hasText: 'one' }).waitFor();
  // Puts the cursor at the end, so each later piece is appended. One word is typed after each
  // visit elsewhere, and a word that strayed would be missing from the saved file.
  await page.keyboard.press('Control+End');
  await page.keyboard.type(' two');
  await card('换密码').click();
  await paneWith('ready>').waitFor();
  await card('工作机').click();
  await page.keyboard.type(' three');
  await page.getByRole('button', { name: label('header.command') }).click();
  await page.getByRole('button', { name: label('word.terminal'), exact: true }).click();
  await page.keyboard.type(' four');
  await page.keyboard.press('Control+S');
  await expect.poll(() => readFileSync(file, 'utf8')).toBe('one two three four');

  // The same round trip with a pane chosen last: now the keys must come back to the shell and not
  // to the text.
  await paneWith('right-2').click();
  await card('换密码').click();
  await card('工作机').click();
  await run('echo shell-$((6*7))', 'shell-42');
});

test('from a terminal one key leads to its files, to a text of theirs and on, and the text closes by keys', async () => {
  const focused = (name: string) => page.locator(`${name}:focus`).waitFor();
  await page.keyboard.press('Control+F6');
  await focused('.sftp-explorer [data-row-key]');
  await page.keyboard.press('Control+F6');
  await focused('.ace_text-input');
  // Without Escape a tab belongs to the text.
  for (const key of ['Escape', 'Shift+Tab']) await page.keyboard.press(key);
  await focused('.editor-tabs button');
  // With its last text closed the row of tabs disappears, and the focus has to move to the file
  // list instead of getting lost. From there the reverse key leads back to the terminal.
  await page.keyboard.press('Control+w');
  await page.locator('.editor-tabs').waitFor({ state: 'detached' });
  await focused('.sftp-explorer [data-row-key]');
  await page.keyboard.press('Control+Shift+F6');
  await run('echo parts-$((6*7))', 'parts-42');
});

test('the same key finds the terminal again after a dialog has had the keys', async () => {
  await page
    .getByRole('button', { name: label('word.server') })
    .first()
    .click();
  await page.getByRole('dialog').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'hidden' });
  const terminal = page.locator('.xterm-helper-textarea:focus');
  // How many steps lie between here and the terminal isn't fixed, so every try presses the key
  // once more. The poll ends at the first hit and doesn't move on past it.
  const goOn = async () => {
    await page.keyboard.press('Control+F6');
    return terminal.count();
  };
  await expect.poll(goOn).toBe(1);
});

test('the keys return to the terminal from a new name for its tab, a new order and a server that was closed beside it', async () => {
  await page.keyboard.press('F2');
  await page.keyboard.type('neu\n');
  await run('echo named-$((6*7))', 'named-42');
  await page.locator('[data-workspace-tab]:visible').dblclick();
  await page.keyboard.type('neuer\n');
  await run('echo again-$((6*7))', 'again-42');
  const cards = () => page.locator('#kv-header li').allInnerTexts();
  const order = await cards();
  await card('工作机').dragTo(card('换密码'));
  await expect.poll(cards).toEqual(order.toReversed());
  await run('echo moved-$((6*7))', 'moved-42');
  await card('换密码')
    .getByRole('button', { name: label('word.closeTab') })
    .click();
  await page.getByRole('button', { name: label('extra.ending.confirm') }).click();
  await card('换密码').waitFor({ state: 'detached' });
  // The element in which xterm takes keys is kept out of sight, so the wait asks for it to be
  // attached rather than visible.
  await page.locator('.xterm-helper-textarea:focus').waitFor({ state: 'attached' });
  await run('echo closed-$((6*7))', 'closed-42');
});

test('what is typed right after a paste follows it', async () => {
  await page.evaluate(() => navigator.clipboard.writeText('pasted'));
  await page.keyboard.type('echo ');
  await page.keyboard.press('Control+V');
  // Sent without waiting for the clipboard. If these keys overtook the paste, the word would come
  // after them and the file would not begin with it.
  await page.keyboard.type('-typed > order\n');
  await expect.poll(() => readFileSync(join(server.home, 'order'), 'utf8')).toBe('pasted-typed\n');
});

test('while a text is put together, no shortcut runs and the shell gets nothing of it', async () => {
  await page.keyboard.type('echo ');
  await compose(page, 'bei jing sh');
  // Pressed while the text is still unfinished. The clipboard holds the word from the test before,
  // so a paste that ran would show up in the file, as would any letters of the unfinished text.
  for (const keys of ['Control+V', 'Control+L', 'Control+F6', 'Shift+F10', 'Escape'])
    await page.keyboard.press(keys);
  await page.keyboard.insertText('北京市');
  await page.keyboard.type(' > city\n');
  await expect.poll(() => readFileSync(join(server.home, 'city'), 'utf8')).toBe('北京市\n');
});

test('punctuation of an input method reaches the shell once, in place of its key or long after it, and so do dictated words', async () => {
  // Playwright's own typing can't produce these events, so they are sent over the devtools
  // protocol. Key code 229 is what a browser reports for a key that an input method has taken.
  const devtools = await page.context().newCDPSession(page);
  const taken = { windowsVirtualKeyCode: 229, key: 'Process' };
  const comma = { windowsVirtualKeyCode: 188, key: ',' };
  await page.keyboard.type('echo ');
  // Dictated: no key tells of it.
  await page.keyboard.insertText('听写');
  // One event carries both the plain comma key and the full-width sign. Handling key and text
  // separately would put two signs into the shell.
  await devtools.send('Input.dispatchKeyEvent', { type: 'keyDown', ...comma, text: '，' });
  await devtools.send('Input.dispatchKeyEvent', { type: 'keyUp', ...comma });
  for (const text of '你。') {
    await devtools.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...taken });
    // Lets the page finish with the key before its text arrives, so the two can't be matched by
    // coming in the same turn.
    await page.evaluate(() => new Promise((later) => setTimeout(later)));
    await page.keyboard.insertText(text);
    await devtools.send('Input.dispatchKeyEvent', { type: 'keyUp', ...taken });
  }
  await page.keyboard.type(' > signs\n');
  await expect.poll(() => readFileSync(join(server.home, 'signs'), 'utf8')).toBe('听写，你。\n');
});

/** Whoever has copied hangs before it is asked for the text. */
async function copyAndHang(): Promise<ChildProcess> {
  // Under X11 the text stays with the program that copied it and is fetched from there at each
  // paste. With -quiet xclip stays in the foreground, so this process is itself the owner and can
  // be halted.
  const owner = spawn('xclip', ['-quiet', '-selection', 'clipboard'], {
    env: { ...process.env, DISPLAY: program.display.name },
  });
  owner.stdin.end('never seen');
  // Reading fails as long as nobody owns the clipboard; that counts as empty and is tried again.
  // The owner may be halted only once it has been seen to answer.
  const copied = () => program.display.run('xclip', '-selection', 'clipboard', '-o').catch(() => '');
  await expect.poll(copied).toBe('never seen');
  // A halted process keeps the clipboard but answers no request, so the paste neither succeeds nor
  // fails.
  owner.kill('SIGSTOP');
  // A second paste right after the last one would not count.
  await letTimePass(page);
  return owner;
}

test.each(['Control+V', 'Control+Shift+V'])(
  'a paste by %s that never comes is given up with what was typed after it, and the keys work again',
  async (keys) => {
    const owner = await copyAndHang();
    await page.keyboard.type('touch mar');
    await page.keyboard.press(keys);
    // This has to be dropped together with the paste. The shell then holds `touch mar`, and `ker`
    // completes it to marker; had these letters been kept, a file with another name would appear.
    await page.keyboard.type('ked\n');
    await page.getByText('剪贴板没有响应').last().waitFor();
    await letTimePass(page);
    await page.keyboard.type('ker\n');
    await expect.poll(() => readdirSync(server.home)).toContain('marker');
    expect(readdirSync(server.home).filter((name) => name.startsWith('mar'))).toEqual(['marker']);
    // The test runs once for each shortcut, and a file left from the first run would satisfy the
    // second at once.
    rmSync(join(server.home, 'marker'));
    owner.kill('SIGKILL');
    // The next run looks for the same message, so this one has to be gone first.
    await page.getByText('剪贴板没有响应').last().waitFor({ state: 'hidden' });
  },
);

test('a paste into a field that never comes doesn’t hold up the window, and takes along what was typed after it', async () => {
  const owner = await copyAndHang();
  const { run: tool } = program.display;
  const search = page.getByPlaceholder(label('word.findServer'));
  await search.click();
  // The promise is wrapped in an object because evaluateHandle would wait for a bare one, and the
  // keys it listens for are sent only afterwards. It resolves when `t`, the last letter of `lost`,
  // is released, which also shows that the page still handles events during the paste.
  const lastKey = await page.evaluateHandle(() => ({
    isUp: new Promise<void>((done) => addEventListener('keyup', ({ key }) => key === 't' && done())),
  }));
  await tool('xdotool', 'key', 'ctrl+v');
  await tool('xdotool', 'type', 'lost');
  await lastKey.evaluate(({ isUp }) => isUp);
  expect(await search.inputValue()).toBe('');
  await tool('xdotool', 'type', 'found');
  await expect.poll(() => search.inputValue()).toBe('found');
  owner.kill('SIGKILL');
});

/** Holds up a part of the page's code until the given way is called. */
async function holdCode(name: string): Promise<() => void> {
  let release = () => {};
  const released = new Promise<void>((done) => {
    release = done;
  });
  // Matches script files whose name starts with the given one and a dash. Requests wait until the
  // release; later ones pass straight through, as the promise stays resolved.
  await page.route(
    (url) => url.pathname.includes(`/${name}-`) && url.pathname.endsWith('.js'),
    async (route) => {
      await released;
      await route.continue();
    },
  );
  return release;
}

test('the terminal that opens with the program takes the keys, but not from where the person has gone meanwhile', async () => {
  const terminal = page.locator('.local-workspace .xterm-helper-textarea');
  const search = page.getByPlaceholder(label('word.findServer'));
  const begin = async () => {
    // Removes the holds of the round before. The new ones have to be in place before the page
    // starts anew, or the code could load unhindered.
    await page.unrouteAll();
    const open = await holdCode('LocalWorkspaceFrame');
    const openForm = await holdCode('HostForm');
    await beginAnew(page);
    await search.waitFor();
    return { open, openForm };
  };

  const { open, openForm } = await begin();
  await page
    .getByRole('button', { name: label('word.server') })
    .first()
    .click();
  // The person has already asked for the form, but its code is still held. The terminal that
  // appears in between must not keep the focus from the form's first field.
  open();
  await terminal.waitFor({ state: 'attached' });
  openForm();
  const name = page.getByRole('dialog').getByPlaceholder(label('terminal.model.form.ploList.name'));
  await name.and(page.locator(':focus')).waitFor();
  await page.keyboard.type('web');
  expect(await name.inputValue()).toBe('web');

  const next = await begin();
  await search.click();
  next.open();
  await terminal.waitFor({ state: 'attached' });
  await page.keyboard.type('web');
  expect(await search.inputValue()).toBe('web');

  // The counterpart: nobody has gone anywhere, so the terminal has to take the focus by itself.
  const last = await begin();
  last.open();
  await terminal.and(page.locator(':focus')).waitFor({ state: 'attached' });
  last.openForm();
});

test('what closes late on a slow server leaves the keys where the person has gone meanwhile', async () => {
  const line = await startSlowLine(server.port, 1_000_000);
  onTestFinished(() => line.close());
  for (const name of ['one.txt', 'two.txt', 'dot.png']) {
    writeFileSync(join(server.home, name), name === 'dot.png' ? DOT : '');
    chownSync(join(server.home, name), statSync(server.home).uid, statSync(server.home).gid);
  }
  const host = { ...accessByKey(server), port: line.port, name: '远方', osType: 0, homeDir: server.home };
  await page.evaluate((saved) => window.terminal.add(saved), host);
  await openHost('远方');
  // Trust was set up for the server's own port. The slow line listens on another, so the same
  // server is asked about once more.
  await page.getByRole('button', { name: label('trust.unknown.trust') }).click();
  await paneWith('tester$').waitFor();
  const files = page.locator('.sftp-explorer:visible');
  const tab = (name: string) => files.locator('.editor-tabs li', { hasText: name });
  for (const name of ['one.txt', 'two.txt']) {
    await files.getByText(name).first().dblclick();
    await tab(name).waitFor();
    // Waits for a focused input that is not read-only, as the next text is typed without clicking
    // into it.
    await page.locator('.ace_text-input:focus:not([readonly])').waitFor();
  }

  await page.keyboard.type('mine');
  await page.keyboard.press('Control+w');
  // While the line rests the save can't finish, so the text closes only after the terminal has
  // been clicked. Its late closing must not pull the keys away from there.
  line.rest(true);
  await page
    .getByRole('dialog')
    .getByRole('button', { name: label('word.save') })
    .click();
  await page.getByRole('dialog').waitFor({ state: 'hidden' });
  await paneWith('tester$').click();
  line.rest(false);
  await tab('two.txt').waitFor({ state: 'detached' });
  await run('echo typed-$((6*7))', 'typed-42');

  // Whoever goes on typing while a terminal closes has the keys in the one that stays.
  await page.keyboard.press('Control+Shift+D');
  await expect.poll(() => paneWith('tester$').count()).toBe(2);
  line.rest(true);
  await page.keyboard.press('Control+Shift+W');
  await page.keyboard.type('half a line');
  line.rest(false);
  await expect.poll(() => paneWith('tester$').count()).toBe(1);
  await page.locator('.xterm-helper-textarea:focus').waitFor({ state: 'attached' });
  await letTimePass(page);
  // The half line must not have reached this shell: left in front of the command it would spoil
  // it, and stayed-42 would not appear.
  await run('echo stayed-$((6*7))', 'stayed-42');

  await page.keyboard.press('Control+Shift+D');
  await expect.poll(() => paneWith('tester$').count()).toBe(2);
  line.rest(true);
  await page.keyboard.press('Control+Shift+W');
  await files.locator('[data-row-key]', { hasText: 'two.txt' }).click();
  line.rest(false);
  await expect.poll(() => paneWith('tester$').count()).toBe(1);
  // Enter opens the chosen file only if the list still has the keys after the terminal has closed.
  await page.keyboard.press('Enter');
  await tab('two.txt').waitFor();
  await page.locator('.ace_line:visible', { hasText: 'mine' }).waitFor();

  await paneWith('tester$').click();
  await page.keyboard.press('Control+Shift+D');
  await expect.poll(() => paneWith('tester$').count()).toBe(2);
  // The running sleep makes the program ask before it closes the terminal. With the line at rest,
  // that question comes after the person has gone to the file list.
  await run('echo at-$((6*7)); sleep 1000', 'at-42');
  line.rest(true);
  await page.keyboard.press('Control+Shift+W');
  await files.locator('[data-row-key]', { hasText: 'one.txt' }).click();
  line.rest(false);
  const question = page.getByRole('dialog').filter({ hasText: 'sleep' });
  await question.waitFor();
  // Enter was meant for the file, not for the question. The click below needs the question to be
  // still open, so the key must not have confirmed it.
  await page.keyboard.press('Enter');
  await question.getByRole('button', { name: label('extra.ending.confirm') }).click();
  await expect.poll(() => paneWith('tester$').count()).toBe(1);

  line.rest(true);
  await files.locator('[data-row-key]', { hasText: 'dot.png' }).dblclick();
  await paneWith('tester$').click();
  line.rest(false);
  const picture = page.locator('.el-image-viewer__wrapper');
  await picture.waitFor();
  // The picture opened late and lies over the terminal, yet the keys stay with the shell until the
  // key for moving on is pressed.
  await run('echo below-$((6*7))', 'below-42');
  await page.keyboard.press('Control+F6');
  await page.keyboard.press('Escape');
  await picture.waitFor({ state: 'detached' });

  // Behind a whole server that closes, the next one has the keys.
  await openHost('工作机');
  // The other host has to be open and active before the switch back, so that it is there to take
  // over when this one closes.
  await page.locator('#kv-header .tab-card.active', { hasText: '工作机' }).waitFor();
  await card('远方').click();
  await paneWith('below-42').waitFor();
  line.rest(true);
  await card('远方')
    .getByRole('button', { name: label('word.closeTab') })
    .click();
  await page.keyboard.type('half a line');
  line.rest(false);
  await card('远方').waitFor({ state: 'detached' });
  await page.locator('.xterm-helper-textarea:focus').waitFor({ state: 'attached' });
  await letTimePass(page);
  await run('echo behind-$((6*7))', 'behind-42');
});

test('a form that opens late leaves the keys in the terminal that was chosen meanwhile', async () => {
  await openHost('工作机');
  await paneWith('tester$').waitFor();
  // Replaces the page's way of reading a host with one that first waits for an event. The original
  // is kept and called afterwards, so the form gets real data, only as late as the test wants.
  await page.evaluate(() => {
    const { get } = window.terminal;
    window.terminal.get = async (id) => {
      await new Promise((told) => addEventListener('answer', told, { once: true }));
      return get(id);
    };
  });
  await page.getByRole('treeitem', { name: '换密码' }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: label('global.handel1') }).click();
  await card(label('word.localTerminal')).click();
  const terminal = page.locator('.local-workspace .xterm-helper-textarea:focus');
  await terminal.waitFor({ state: 'attached' });
  await page.evaluate(() => dispatchEvent(new Event('answer')));
  await page.getByRole('dialog').getByText(label('dialog.answerByKey')).waitFor();
  // Checked once the dialog's text is on screen, because a form that takes the focus would do so
  // as it opens.
  expect(await terminal.count()).toBe(1);
});
