import { afterAll, beforeAll, expect, test } from 'vitest';
import { CloudService } from '../peers/cloud_service';
import { findBarriers } from './accessibility';
import { label } from './label';
import { type Program, startProgram } from './program';

/** What each says, what is read of it, and where its links lead. */
const CHANGELOGS: [markdown: string, text: string, ...links: (string | null)[]][] = [
  ['**Faster** sync, see [the notes](/notes)', 'Faster sync, see the notes', '/notes'],
  ['|a|\n|-|\n|one<br>two|', 'a\none\ntwo'],
  ['![a picture](https://stranger.invalid/?who)', 'a picture', 'https://stranger.invalid/?who'],
  ['[![built](https://stranger.invalid/a.svg)](https://b.invalid/)', 'built', 'https://b.invalid/'],
  ['[run](javascript:alert()) [read](file:///etc/passwd)', 'run read', null, null],
  ...[
    '<style>button { display: none }</style>',
    '<div class="el-overlay"><button>允许一次</button></div>',
    'one <img src="none" onerror="window.harmed = true"> two',
    '<code><img/src="none"/onerror="window.harmed=true">',
    '>'.repeat(20_000),
  ].map((text): [string, string] => [text, text]),
];

const service = new CloudService();
let program: Program;
beforeAll(async () => {
  service.releases = [
    { version: '9.0.0', createdAt: 1_767_000_000, changelog: 'The newest one' },
    ...CHANGELOGS.map(([changelog]) => ({ version: '3.2.0', createdAt: 1_757_000_000, changelog })),
  ];
  // `listen` gives the address that the program is pointed to through its environment.
  program = await startProgram({ env: { KV_TERM_CLOUD: await service.listen() } });
});
afterAll(async () => {
  // If the start failed there is no program to stop, but the service must still be closed.
  await program?.stop();
  service.close();
});

test('a newer version is shown with what it changes, and a failed update says why and can be tried again', async () => {
  const { page } = program;
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await button(label('setting.account.user')).click();
  await button(label('word.settings')).click();
  await page.getByRole('button', { name: label('setting.update.title') }).click();
  await page.getByText('有新版本可用 9.0.0').waitFor();
  const notes = page.locator('.selectable').filter({ has: page.locator('p, table') });
  const texts = CHANGELOGS.map(([, text]) => text);
  // The first note belongs to 9.0.0 and is cut off. The others must match in order, HTML included,
  // which has to appear letter for letter.
  expect((await notes.allInnerTexts()).map((text) => text.trim()).slice(1)).toEqual(texts);
  const links = await notes.locator('a').evaluateAll((all) => all.map((link) => link.getAttribute('href')));
  // An entry without links adds nothing here, while `null` stands for a link that is drawn without
  // an `href`, as for the `javascript:` and `file:` addresses.
  expect(links).toEqual(CHANGELOGS.flatMap(([, , ...addresses]) => addresses));
  // Nothing in them leads the window away.
  await page.getByRole('link', { name: 'the notes' }).click();
  await page.getByRole('switch', { name: label('setting.update.checkboxLabel') }).press('Space');
  await expect
    .poll(() => page.evaluate(() => window.settings.get()))
    .toMatchObject({ data: { system: { updateTips: 1 } } });
  // The path would differ had the clicked link navigated, and `harmed` would exist had an
  // `onerror` from a changelog run.
  expect(await page.evaluate(() => [location.pathname, 'harmed' in window])).toEqual(['/', false]);
  expect(await findBarriers(page)).toEqual([]);

  await button(label('word.updateNow')).click();
  const dialog = page.getByRole('dialog', { name: label('setting.update.title') });
  await dialog.getByText('获取更新地址失败').waitFor();
  // The first attempt failed while the test had set no feed. With one, the retry gets past that
  // step and ends at a different message, which shows that it really asked again.
  service.feed = 'http://127.0.0.1:9/';
  await button(label('word.checkAgain')).click();
  // This copy is somebody's working tree.
  await dialog.getByText('当前程序不是安装版本，无法自动更新。').waitFor();
  expect(await findBarriers(page)).toEqual([]);
  await page.keyboard.press('Escape');
  await dialog.waitFor({ state: 'hidden' });
});
