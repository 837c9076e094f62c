/*
 * Shows made-up runs of the agent in the gallery page and checks what a person can see, copy and
 * press there. `show` hands plain samples to the page, `open` picks one of the gallery's own
 * conversations, and `asks` and `asked` build an approval and read its card. All tests share one
 * page, and each replaces what the one before had shown. The sample agent in that page keeps a
 * list of decisions that showing another run does not clear, so no test before the one that counts
 * them may allow or deny anything.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Sample, sampleAgent } from '../../src/web/gallery/sample_agent';
import { findBarriers } from './accessibility';
import { type Gallery, openGallery } from './gallery';
import { label } from './label';

/**
 * What the gallery puts on its `window`. The callbacks of `evaluate` run in the browser, so they
 * reach it by a cast and not through the variables of this module.
 */
interface Shown {
  showRuns(runs: Sample[]): Promise<void>;
  agent: typeof sampleAgent.agent;
}

let gallery: Gallery;
let page: Page;
beforeAll(async () => {
  gallery = await openGallery('Agent');
  page = gallery.page;
  // The copy test reads the clipboard back, which the browser refuses without this.
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
});
// `afterAll` runs even if the gallery could not be opened, and then there is nothing to close.
afterAll(() => gallery?.close());

/**
 * The samples are serialised on their way to the page, so they have to be plain data without
 * functions.
 */
const show = (...runs: Sample[]) =>
  page.evaluate((shown) => (window as unknown as Shown).showRuns(shown), runs);
const open = (conversation: string) =>
  page.locator('#Agent').getByRole('button', { name: conversation, exact: true }).click();
const messages = () => page.locator('#messages');
const button = (name: string) => messages().getByRole('button', { name, exact: true });

/**
 * The gallery knows these two connections and gives them the names that the tests expect, web-01
 * 生产 and mail-02.
 */
const web = { kind: 'terminal', connectionId: 'web' } as const;
const mail = { kind: 'terminal', connectionId: 'mail' } as const;
const here = { kind: 'local', deviceId: 'this', environmentId: 'bash' } as const;
type Steps = NonNullable<Sample['steps']>;
/**
 * An event is a tuple of its name, the state of the run and its payload.
 */
const completed = (callId: string, toolName: string, result: unknown): Steps[number] => [
  'tool_call_completed',
  'observing',
  { callId, toolName, result },
];
/**
 * The target stands in the arguments and beside them, as web in both. `approval` is spread last,
 * so a test can replace any part, but `arguments` only as a whole: what was given as `args` is
 * then gone.
 */
const asks = (toolName: string, args: object, approval: Sample['approval'] = {}): Sample => ({
  task: 'do it',
  state: 'waiting_approval',
  approval: { toolName, arguments: { ...args, targetRef: web }, targetRef: web, ...approval },
});

test('an answer is text, and what is copied of its code is what is seen of it', async () => {
  // One sample for many cases: bold text before a full-width colon, HTML, a code block whose info
  // line has more than the language, a character that reverses the direction of text, and links
  // and images whose words differ from where they lead.
  const result = [
    '**原因：**磁盘已满',
    '第二行 <b class="el-overlay">允许一次</b>',
    '```sh of the server\nrm -r ./old \u202E# dlo\n```',
    '[a](javascript:alert()) [b](docs/page) [c](page.md) [d](https://example.com/)',
    '[https://nginx.org/x](http://enemy.example/?s=1 "https://nginx.org/x") ![nginx.org](http://enemy.example/2)',
  ].join('\n');
  await show({ task: 'why <i>?</i>', state: 'completed', result });
  await expect.poll(() => messages().innerText()).toContain('why <i>?</i>');
  // The tags are seen as text, the info line is cut down to "sh", and the reversing character is
  // spelled out as U+202E.
  expect((await messages().innerText()).replace(/\n+/g, '\n')).toContain(
    '原因：磁盘已满\n第二行 <b class="el-overlay">允许一次</b>\nsh\n复制\nrm -r ./old U+202E# dlo',
  );
  // Links are read with their attributes, because the address that a person sees on hovering
  // matters as much as the text.
  const links = await messages()
    .locator('a')
    .evaluateAll((all) =>
      all.map((link) => [
        link.textContent,
        ...['href', 'title', 'target', 'rel'].map((name) => link.getAttribute(name)),
      ]),
    );
  // In order: text, `href`, `title`, `target`, `rel`. The title is the address, even where the
  // answer gave another title.
  const leadsTo = (address: string, text = address) => [
    ...[text, address, address],
    ...['_blank', 'noopener noreferrer'],
  ];
  // The first two links have no address left and drop out here. "c" and "d" keep their words, but
  // a text that looks like an address gives way to the real one, and the image becomes a link
  // instead of being loaded.
  expect(links.filter(([, address]) => address)).toEqual([
    leadsTo('page.md', 'c'),
    leadsTo('https://example.com/', 'd'),
    leadsTo('http://enemy.example/?s=1'),
    leadsTo('http://enemy.example/2'),
  ]);
  // Its language is on its way.
  await messages().locator('.hljs-built_in', { hasText: 'rm' }).waitFor();
  await button(label('aiAgentPanel.copyCode')).click();
  // The button is still found by its old name, which stays the accessible one while the visible
  // text changes.
  await expect.poll(() => button(label('aiAgentPanel.copyCode')).innerText()).toBe('已复制');
  // The clipboard has the six visible characters U+202E and not the control character, so what is
  // pasted reads like what was seen.
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe('rm -r ./old U+202E# dlo');
});

test('steps say what has happened, once each, and on which machine', async () => {
  // Arguments come as JSON text. From "a" the step gets machine and path, from "b" the machine
  // alone, and "c" cannot be parsed, so its step names just the tool.
  const toolCalls = [
    { id: 'a', name: 'file_read', arguments: JSON.stringify({ targetRef: web, path: '/etc/hosts' }) },
    { id: 'b', name: 'file_read', arguments: JSON.stringify({ targetRef: mail }) },
    { id: 'c', name: 'file_read', arguments: 'not JSON' },
  ];
  const ok = { ok: true, data: {} };
  // Ten events make eight lines: the two `file_stat` calls are joined as "× 2", and
  // `memory_recorded` has no line. In the plan the blank title and the number are dropped, and
  // "look" is trimmed.
  const steps: Steps = [
    ['plan_generated', 'planning', { plan: { steps: [{ title: ' look ' }, { title: '' }, 7] } }],
    ['model_call_completed', 'model_call', { iteration: 2, toolCalls }],
    completed('a', 'file_read', ok),
    completed('a2', 'file_stat', ok),
    completed('a3', 'file_stat', ok),
    completed('b', 'file_read', { ok: true, data: { status: 'unknown' } }),
    completed('c', 'file_read', { ok: false }),
    completed('d', '', { ok: true, data: { status: 'cancelled' } }),
    ['approval_denied', 'waiting_approval', null],
    ['memory_recorded', 'completed', {}],
  ];
  const before = [
    '计划 1：look',
    '第 2 轮：模型分析完成',
    '工具执行完成：读取文件 · web-01 生产 · /etc/hosts',
    '工具执行完成：查看文件信息 × 2',
    '工具结果待确认：读取文件 · mail-02',
    '工具执行失败：读取文件',
    '工具已取消：当前操作',
    '已拒绝操作：当前操作',
  ];
  // It has the id of call "b", so the machine is taken from there: mail-02, though the tool is
  // another.
  const started: Steps[number] = [
    'tool_call_started',
    'tool_running',
    { callId: 'b', toolName: 'file_list' },
  ];
  await show({ task: 'look', state: 'tool_running', targets: [web, mail], steps: [...steps, started] });
  await button(label('aiAgentPanel.progress.showDetails')).click();
  const now = '正在执行工具：列出目录 · mail-02';
  // Three operations are done: "a", "a2" and "a3". The unknown, the failed and the cancelled one
  // do not count.
  expect(await messages().getByRole('status').first().innerText()).toMatch(
    new RegExp(`^${now}\\s*已完成 3 项操作$`),
  );
  const texts = await messages().locator('ol li').allInnerTexts();
  expect(texts.map((text) => text.trim().replace(/\s+/g, ' '))).toEqual([...before, now]);
});

test('what was done stays with its task, and what has an uncertain end is never called done', async () => {
  const call = (part: object) =>
    ({ toolName: 'local_command_exec', targetRef: here, approval: 'approved', ...part }) as const;
  // No connection of the gallery has this id, so the page has to do with the id itself as a name.
  const gone = { kind: 'terminal', connectionId: 'gone' } as const;
  // The second call was denied although its output claims "applied": the denial wins, and its row
  // must say that it was not run. The file change is tied to the last call by the id "w".
  await show({
    task: 'tidy up',
    state: 'interrupted',
    targets: [here, gone],
    toolCalls: [
      call({ status: 'unknown', output: null, arguments: { cwd: '/srv', command: 'make all' } }),
      call({
        status: 'denied',
        approval: 'denied',
        output: { ok: true, data: { status: 'applied' } },
        arguments: {},
      }),
      call({
        status: 'failed',
        arguments: {},
        output: { ok: false, data: { status: 'failed', code: 'LOCAL_AGENT_COMMAND_DENIED', exitCode: 2 } },
      }),
      {
        ...call({ callId: 'w', toolName: 'file_write_atomic', status: 'completed', targetRef: gone }),
        arguments: { path: '/etc/b' },
        output: { ok: true, data: { execution: { stdout: 'all\nis well', exitCode: 0 } } },
      },
    ],
    fileChanges: [{ toolCallId: 'w', path: '/etc/b', status: 'applied' }],
  });
  await messages().getByText('部分操作结果尚未确认。').waitFor();
  // The host was deleted: it has the name that it had.
  await button('本机 bash，gone，2026-05-28 20:26：4 步，1 步失败，1 步结果待确认').click();
  // The summary counts four steps, one failed and one unconfirmed. The denied call is among the
  // four but is no failure.
  const rows = await messages().locator('ol li').allInnerTexts();
  expect(rows.map((row) => row.replace(/\s+/g, ' '))).toEqual([
    '执行命令 结果待确认 · 本机 bash make all /srv · 已允许本次操作',
    '执行命令 已拒绝，未执行 · 本机 bash 已拒绝本次操作',
    '执行命令 失败 · 本机 bash 已允许本次操作 · 命令被安全策略拒绝 · LOCAL_AGENT_COMMAND_DENIED · 退出码 2',
    '写入文件 已完成 · gone /etc/b 已允许本次操作 · 退出码 0 输出 已写入，保留恢复备份',
  ]);
  // The output is folded at first; its second line can be seen only after this click.
  await messages().getByText(label('aiAgentPanel.steps.output')).click();
  await messages().getByText('is well').waitFor();
  // The run as a whole can also end without a known result, and its message then promises that
  // nothing is repeated by itself.
  await show({ task: 'tidy up', state: 'failed', error: 'LOCAL_AGENT_RESULT_UNKNOWN', targets: [here] });
  await messages().getByText('结果无法确认，不会自动重复').waitFor();
});

test('steps that can’t be read are asked for again', async () => {
  const call = { toolName: 'file_read', status: 'completed', arguments: { path: '/etc/hosts' } } as const;
  await show({ task: 'look', state: 'completed', result: 'done', toolCalls: [call] });
  // The replacement puts the real `snapshot` back on its first call and then fails, so exactly one
  // request goes wrong and the retry gets the true answer.
  await page.evaluate(() => {
    const { agent } = window as unknown as Shown;
    const { snapshot } = agent;
    agent.snapshot = () => {
      agent.snapshot = snapshot;
      return Promise.resolve({ ok: false, error: '' }) as unknown as ReturnType<typeof snapshot>;
    };
  });
  await messages().getByRole('button', { expanded: false }).click();
  await button(label('word.retry')).click();
  await messages().getByText('/etc/hosts').waitFor();
});

/**
 * The line by which a card names a machine in full: name, user, address and, for the second, the
 * host that leads to it.
 */
const WEB = 'web-01 生产 · deploy@10.0.0.5:22';
const MAIL = 'mail-02 · root@10.0.0.6:22 · 经由 10.0.0.5:22';

/** What the card says of a call, as a person reads it. */
const asked = async (run: Sample) => {
  await show(run);
  // Waits for the title and nothing more. What a card loads later, such as a list of changes, has
  // to be awaited by the test before it calls this.
  await messages().getByText(label('aiAgentPanel.approval.title')).waitFor();
  // Trimmed lines let a test look for a whole line, so that a match inside a longer one does not
  // count.
  return (await messages().locator('section[aria-busy]').innerText()).split('\n').map((line) => line.trim());
};

test('an approval shows all that will happen, and where', async () => {
  // The command has a no-break space, two zero-width spaces, a blank line, a tab and a reversing
  // character. Invisible ones are spelled out and repeats counted: "U+200B × 2".
  const command = 'cp a b\u00A0\u200B\u200B\n\n\techo \u202Eok';
  expect(await asked(asks('terminal_exec', { command, missingCapability: 'none', cwd: '/srv' }))).toEqual(
    expect.arrayContaining([WEB, '/srv', 'cp a bU+00A0U+200B × 2', 'echo U+202Eok', 'none', '仅允许本次']),
  );
  // A path that no command knows is none that it runs in.
  expect(await asked(asks('terminal_exec', { command: 'rm -rf ./*', path: '/tmp/scratch' }))).toEqual(
    expect.arrayContaining(['执行目录', '该登录用户的主目录', 'rm -rf ./*', 'path', '/tmp/scratch']),
  );
  const path = '/etc/nginx/nginx.conf';
  // `before` and `after` name texts that the page gets for itself: "nginx" stands for the
  // configuration whose lines are expected below.
  const files = [{ path, before: 'nginx', after: 'patched' }];
  const changed = ['- worker_processes 1;', '+ worker_processes auto;', 'pid /run/nginx.pid;', '3 行未改变'];
  // A patch, a rollback and a command that turns out to change files must all show the same
  // difference.
  for (const run of [
    asks('file_patch_atomic', { path, operations: [{ find: '1', replace: 'auto' }], found: { files } }),
    asks('file_rollback', { changeId: '7', found: { files } }),
    asks('terminal_exec', {
      command: './deploy.sh',
      found: { changed: [], files: [...files, { path: '/srv/logo.png' }] },
    }),
  ]) {
    // The run is shown once in advance because the difference may arrive after the title of the
    // card.
    await show(run);
    await messages().getByText('3 行未改变').waitFor();
    expect(await asked(run)).toEqual(expect.arrayContaining([path, ...changed]));
  }
  // The command is still on the page. Its second file has neither an old nor a new text, so the
  // card has to say that it cannot be shown.
  await messages().getByText(label('aiAgentPanel.approval.unaskedChanges')).waitFor();
  await messages().getByText('无法在此显示').waitFor();
  // Nothing hides in what only looks like a machine, or like a list of changes.
  const copy = {
    destinationPath: '/srv/copy',
    sourceRef: mail,
    destinationRef: { ...web, command: 'rm' },
    operations: [{ find: 1 }],
  };
  // `sourceRef` is a plain machine and gets its full name. The extra `command` in `destinationRef`
  // and the number in `find` do not fit their forms, so both are shown as raw JSON and nothing is
  // swallowed.
  expect(await asked({ ...asks('resource_copy', copy), targets: [web, mail] })).toEqual(
    expect.arrayContaining(['/srv/copy', '复制自', MAIL, '"command": "rm"', '"find": 1']),
  );
  // The upload names an artifact by id alone. The card has to follow it to the call "read" that
  // made it, and show both its text and the path and machine it came from.
  const upload = asks('ftp_upload_artifact', { artifactId: 'site', path: '/srv/site.conf' });
  await show({
    ...upload,
    artifacts: [{ id: 'site', toolCallId: 'read' }],
    toolCalls: [
      { callId: 'read', toolName: 'file_read', arguments: { path: '/etc/site.conf', targetRef: mail } },
    ],
  });
  const uploaded = messages().locator('section[aria-busy]');
  for (const text of [
    /^listen 80;\s+server_name example.com;\s*$/,
    /"\/etc\/site.conf",\s+"targetRef": "mail-02"/,
  ])
    await uploaded.locator('pre, dd', { hasText: text }).waitFor();
  // The preview and the arguments disagree about the path. The card must show that of the preview,
  // `/srv/a`, and not mention the other.
  const rollback = {
    targetRef: here,
    arguments: { path: '/etc/other', changeId: '7' },
    localPreview: {
      path: '/srv/a',
      originalSha256: 'e3b0',
      files: [{ path: '/srv/a', before: 'new', after: 'old' }],
    },
  };
  const shown = await asked(asks('local_file_rollback', {}, rollback));
  expect(shown).toEqual(expect.arrayContaining(['/srv/a', '- new', '+ old', '变更编号', '7', 'e3b0']));
  expect(shown).not.toContain('/etc/other');
});

/** Until then it can only be refused. */
async function mustBeReadToItsEnd(): Promise<void> {
  await messages().getByText('看到末尾后才能允许').waitFor();
  // Read at once, without polling: the button must already be locked while the notice is there.
  expect(await button(label('aiAgentPanel.approval.allowOnce')).isEnabled()).toBe(false);
  // End is pressed in the scrolling text of the card, which counts as having seen the last line.
  await messages().locator('section[aria-busy] [tabindex="0"]').first().press('End');
  await expect.poll(() => button(label('aiAgentPanel.approval.allowOnce')).isEnabled()).toBe(true);
}

test('nothing of a command hides behind blank lines or further down than anybody has looked', async () => {
  const shown = await asked(asks('terminal_exec', { command: `df -h\n${' \n'.repeat(40)}rm -rf ~` }));
  // Forty lines with a single space become one line that gives their number, so the last command
  // moves up to third place. The card is then short enough to be allowed without scrolling.
  expect(shown.slice(shown.indexOf('df -h')).slice(0, 3)).toEqual(['df -h', '40 个空行', 'rm -rf ~']);
  await expect.poll(() => button(label('aiAgentPanel.approval.allowOnce')).isEnabled()).toBe(true);
  // Lines with content are not folded, so 300 of them push the last command out of sight.
  await show(asks('terminal_exec', { command: `df -h\n${'# disks\n'.repeat(300)}rm -rf ~` }));
  await mustBeReadToItsEnd();
});

test('a text that is too long to be shown at once is read part by part', async () => {
  await show(asks('file_upload_artifact', { artifactId: 'log', path: '/srv/log' }));
  const text = messages().locator('pre').first();
  const shown = async () => (await text.innerText()).trim().split('\n');
  // 428894 characters in parts of 192000 give three: up to 192000, up to 384000, and a last one of
  // 44894.
  await messages().getByText('第 1 至 192000 个字符，共 428894 个').waitFor();
  let last = '';
  for (const [from, to] of [
    [192_001, 384_000],
    [384_001, 428_894],
  ]) {
    // Kept before turning the page, to be joined with the first line of the next part. A cut
    // within a line gives one whole line again, as "li" and "ne 18465" would; a cut between lines
    // gives two. Lost or doubled characters would fit neither.
    last = (await shown()).at(-1) ?? '';
    await button(label('aiAgentPanel.approval.nextPart')).click();
    await messages().getByText(`第 ${from} 至 ${to} 个字符`).waitFor();
    expect(`${last}${(await shown())[0]}`).toMatch(/^line \d{5}(line \d{5})?$/);
  }
  expect((await shown()).at(-1)).toBe('line 40000');
  expect(await button(label('aiAgentPanel.approval.nextPart')).isEnabled()).toBe(false);
  // Reaching the last part is not enough; that part must be scrolled to its end as well.
  await mustBeReadToItsEnd();
  await button(label('aiAgentPanel.approval.previousPart')).click();
  await messages().getByText('第 192001 至 384000 个字符').waitFor();
});

test('what is lost, or has no scope, can only be denied', async () => {
  // In turn: a local write with an empty preview, a write with no scope to grant, a rollback of a
  // change that was not found, and an upload of an artifact that the run does not have.
  for (const run of [
    asks('local_file_write_atomic', {}, { targetRef: here, localPreview: {} }),
    asks('file_write_atomic', { content: '' }, { allowedGrantScopes: [] }),
    asks('file_rollback', { changeId: 'of nobody' }),
    asks('file_upload_artifact', { artifactId: 'gone', path: '/srv/a' }),
  ]) {
    await show(run);
    // The button to deny is awaited first, so that the other one is judged on a card that is ready
    // for use.
    await expect.poll(() => button(label('aiAgentPanel.approval.deny')).isEnabled()).toBe(true);
    expect(await button(label('aiAgentPanel.approval.allowOnce')).isEnabled()).toBe(false);
  }
});

test('an approval takes no key and no press that was meant for something else, and one yes runs it once', async () => {
  const run = asks(
    'terminal_exec',
    { command: 'reboot' },
    { allowedGrantScopes: ['once', 'call_signature'] },
  );
  await page.focus('#answer');
  // The time is taken inside the page, frame by frame, since calls from the test would add their
  // own delay. `showRuns` is not awaited, or the locked phase could be over before anybody looks.
  const waited = await page.evaluate(async (shown) => {
    void (window as unknown as Shown).showRuns([shown]);
    const seen = async (selector: string) => {
      while (!document.querySelector(selector)) await new Promise(requestAnimationFrame);
      return performance.now();
    };
    const from = await seen('#messages .el-button--primary:disabled');
    return (await seen('#messages .el-button--primary:enabled')) - from;
  }, run);
  // The button stays locked for about half a second after it appears, so a press already under way
  // does not count, and the focus stays where the person was typing.
  expect(waited).toBeGreaterThanOrEqual(490);
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('answer');

  // `force` skips the checks that Playwright makes before a click, such as whether another element
  // lies over the box.
  await messages().getByRole('combobox').click({ force: true });
  await page.getByRole('option', { name: label('aiAgentPanel.approval.sameArguments') }).click();
  const allow = button(label('aiAgentPanel.approval.allowSameArguments'));
  // The place is remembered now, because this card is gone when the second click is made there.
  const { x = 0, y = 0, width = 0, height = 0 } = (await allow.boundingBox()) ?? {};
  // Both clicks happen in one go within the page, before anything can be drawn again. A button
  // that is merely disabled on the next redraw would let the second through, and there would be
  // two decisions.
  const decisions = await allow.evaluate((pressed: HTMLButtonElement) => {
    pressed.click();
    pressed.click();
    return (window as unknown as Shown).agent.decisions;
  });
  expect(decisions).toEqual([[expect.any(String), 'call', true, { scope: 'call_signature' }]]);

  // A click at the same place allows the next step, too, although its button says less.
  await show(asks('terminal_exec', { command: 'reboot' }));
  const next = button(label('aiAgentPanel.approval.allowOnce'));
  await expect.poll(() => next.isEnabled()).toBe(true);
  await page.mouse.click(x + width / 2, y + height / 2);
  const all = () => page.evaluate(() => (window as unknown as Shown).agent.decisions);
  await expect.poll(all).toHaveLength(2);
  expect((await all())[1]).toEqual([expect.any(String), 'call', true, { scope: 'once' }]);
});

/**
 * The distance to the end of the list, 0 at the very bottom: a height of 1000 with 600 in view and
 * 400 scrolled past gives 0. It is rounded because `scrollTop` can be a fraction.
 */
const fromEnd = () =>
  messages()
    .locator('[tabindex="0"]')
    .first()
    .evaluate((list) => Math.round(list.scrollHeight - list.scrollTop - list.clientHeight));

test('whoever reads further up is left there, and a line leads back to what waits for them', async () => {
  await open('command');
  const list = messages().locator('[tabindex="0"]').first();
  await button(label('aiAgentPanel.approval.deny')).waitFor();
  await expect.poll(fromEnd).toBe(0);
  // Scrolling up while an approval waits brings up the button named after it, which leads back to
  // the end and then disappears.
  await list.evaluate((element) => element.scrollTo(0, 0));
  const back = button(label('aiAgentPanel.approval.title'));
  await back.waitFor();
  await back.click();
  await expect.poll(fromEnd).toBe(0);
  await back.waitFor({ state: 'detached' });

  await open('working');
  await list.evaluate((element) => element.scrollTo(0, 0));
  // The answer writes itself out only with motion allowed; the setting goes back at the end, for
  // the tests that follow.
  await page.emulateMedia({ reducedMotion: 'no-preference' });
  await page.click('#answer');
  // It writes itself out, and its reader begins with the first line.
  await messages().locator('[aria-busy=true]').waitFor();
  // The text is by then far longer than the view, so following its end would have pushed its first
  // line out of sight.
  await expect.poll(async () => (await list.innerText()).length).toBeGreaterThan(20_000);
  await messages().locator('[aria-busy=true]').waitFor({ state: 'detached' });
  const answer = messages().locator('[data-answer]').last();
  const fromTop = async () =>
    Math.round(((await answer.boundingBox())?.y ?? 0) - ((await list.boundingBox())?.y ?? 0));
  // The answer starts 8 pixels below the top of the list, so the reader is at its beginning and
  // not at its end.
  await expect.poll(fromTop).toBe(8);
  await page.emulateMedia({ reducedMotion: 'reduce' });
});

test('of a year of runs only those in sight are drawn, and what was unfolded stays so', async () => {
  await open('long');
  const list = messages().locator('[tabindex="0"]').first();
  const last = messages().getByText('第 200 个任务');
  await last.waitFor();
  // The steps of the last run are unfolded here and looked at again after the run has left the
  // page and come back.
  const steps = messages().locator('section button').last();
  await steps.click();
  // There are 200 tasks, and fewer than five of them may be in the page at once.
  expect(await messages().locator('article').count()).toBeLessThan(5);
  // What has the keys would stay.
  await page.focus('#answer');
  await list.evaluate((element) => element.scrollTo(0, 0));
  await messages().getByText('第 1 个任务').waitFor();
  // The last run must really be gone from the page; otherwise its unfolded state would prove
  // nothing.
  await last.waitFor({ state: 'detached' });
  await list.press('End');
  await last.waitFor();
  // The elements are new, so the state has to be kept outside them.
  await expect.poll(() => steps.getAttribute('aria-expanded')).toBe('true');
});

test('nothing of it keeps anybody out', async () => {
  // Nine conversations in two themes make 18 checks, since contrast depends on the theme.
  for (const theme of ['light', 'dark']) {
    await page.evaluate((name) => {
      document.documentElement.dataset.theme = name;
    }, theme);
    for (const name of [
      'empty',
      'answered',
      'working',
      'command',
      'patch',
      'local',
      'lost',
      'failed',
      'stopped',
    ]) {
      await open(name);
      // An answer that is still being written would be examined half finished. If nothing is busy,
      // this returns at once.
      await messages().locator('[aria-busy=true]').waitFor({ state: 'detached' });
      expect(await findBarriers(page, '#messages'), `${name}, ${theme}`).toEqual([]);
    }
  }
});
