/*
 * Copies and moves files through window.localTransfer in the page, interrupts them, and checks on
 * disk that no half-written file keeps a name that was asked for. paste starts a task and returns
 * at once; the tests then follow it through the task list, where the first entry is taken as the
 * newest. Display, folder and program are shared, and a test that ends the program starts another
 * with the same home, which is how the new one knows of the earlier task.
 */
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  statSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type {
  LocalTransferConflictPolicy,
  LocalTransferState,
  LocalTransferTaskView,
} from '../../src/types/local_transfer';
import { PATIENCE_MS } from '../patience';
import { until } from '../peers/until';
import { removeFolder } from '../remove_folder';
import { label } from './label';
import { type Display, openDisplay, type Program, startProgram } from './program';

let display: Display;
let folder = '';
let program: Program;
beforeAll(async () => {
  display = await openDisplay();
  folder = mkdtempSync(join(tmpdir(), 'kv-copies-'));
  mkdirSync(join(folder, 'home'));
  program = await startProgram({ display, home: join(folder, 'home') });
});
afterAll(async () => {
  await program.stop();
  display.close();
  removeFolder(folder);
});

/** Copies or cuts, and pastes, as the page does. */
function paste(
  paths: string[],
  targetPath: string,
  conflictPolicy: LocalTransferConflictPolicy = 'ask',
  operation: 'copy' | 'move' = 'copy',
): Promise<LocalTransferTaskView> {
  // Both steps run in one call in the page, as the paste needs the token that writing the
  // clipboard gives. The view returned is that of a task just begun.
  return program.page.evaluate(
    async (asked) => {
      const { localTransfer } = window;
      const written = await localTransfer.writeClipboard({ operation: asked.operation, paths: asked.paths });
      if (!written.ok) throw new Error(String(written.code));
      const { targetPath, conflictPolicy } = asked;
      const { token } = written.data;
      const requestId = crypto.randomUUID();
      const pasted = await localTransfer.pasteClipboard({ requestId, token, targetPath, conflictPolicy });
      if (!pasted.ok) throw new Error(String(pasted.code));
      return pasted.data;
    },
    { paths, targetPath, conflictPolicy, operation },
  );
}

const list = () =>
  program.page.evaluate(async () => {
    const answer = await window.localTransfer.list();
    if (!answer.ok) throw new Error(String(answer.code));
    return answer.data.tasks;
  });

/** Waits until the newest task is in a state. */
const newest = (state: LocalTransferState) =>
  until(async () => {
    const [task] = await list();
    expect(task?.state).toBe(state);
    return task as LocalTransferTaskView;
  });

/** Long enough that a copy of fifty files takes its time. */
const [OLD, NEW] = ['o'.repeat(500_000), 'n'.repeat(600_000)];

function fillFolder(path: string, text: string): void {
  mkdirSync(path, { recursive: true });
  for (let count = 0; count < 50; count++) writeFileSync(join(path, `${count}`), text);
}

/** Takes no room, and a copy of it as long as nobody stops that. */
function makeEndless(path: string): void {
  writeFileSync(path, '');
  // Sets a length of 64 GiB without writing any data, so the file is a hole that takes next to no
  // space.
  truncateSync(path, 2 ** 36);
}

test('killed hard at any moment, a copy leaves every name with its whole old or its whole new text', async () => {
  const [from, to] = [join(folder, 'new'), join(folder, 'old')];
  fillFolder(from, NEW);
  const endless = join(folder, 'endless');
  makeEndless(endless);
  // The number of files that must have their new text before the program is stopped, so that the
  // end comes early, midway and late.
  for (const moment of [1, 15, 30]) {
    // Puts the old text back under the same fifty names, so each round starts alike.
    fillFolder(join(to, 'new'), OLD);
    writeFileSync(join(to, 'endless'), OLD);
    await paste([from, endless], to, 'overwrite');
    const names = () => readdirSync(to, { recursive: true }).map(String).toSorted();
    // The fifty numbered files and the endless one, 51 names. The pattern leaves out the folder
    // itself and any working file of the copy.
    const files = names().filter((name) => /^(endless|new\/\d+)$/.test(name));
    const isNew = (name: string) => statSync(join(to, name)).size === NEW.length;
    const isTime = () => expect(files.filter(isNew).length).toBeGreaterThanOrEqual(moment);
    // Looks every millisecond to stop close to the wanted moment. The endless file keeps the task
    // from completing, however quick the fifty are.
    await vi.waitFor(isTime, { interval: 1, timeout: PATIENCE_MS });
    await program.stop();
    const texts = files.map((name) => readFileSync(join(to, name), 'utf8'));
    expect(texts.filter((text) => [OLD, NEW].includes(text))).toHaveLength(51);
    // Both texts must occur: at least one file was new before the stop, and the endless one can't
    // have been finished.
    expect(new Set(texts).size).toBe(2);

    program = await startProgram({ display, home: join(folder, 'home') });
    const [task] = await list();
    expect(task?.state).toBe('unknown');
    // Whatever the broken copy left under other names goes after the new start, perhaps a little
    // later, so this is polled.
    await expect.poll(names).toEqual([...files, 'new'].toSorted());
  }
});

test('a question outlives its page, and the answer decides; a quit stops a copy without harm', async () => {
  const [from, to] = [join(folder, 'ask'), join(folder, 'asked')];
  for (const [path, text] of [
    [from, 'new'],
    [to, 'old'],
  ] as const) {
    mkdirSync(path);
    writeFileSync(join(path, 'file'), text);
  }
  // The target has a file of that name already, so the move stops with a question.
  await paste([join(from, 'file')], to, 'ask', 'move');
  // Waits for the event from before the reload, so that a quick one isn't missed.
  const loaded = program.page.waitForEvent('load');
  await program.page.evaluate(() => location.reload());
  await loaded;
  await program.page.waitForFunction(() => 'localTransfer' in window);
  // The new page knows nothing of the question and has to find it in the task list.
  const conflictId = await until(async () => {
    const [task] = await list();
    expect(task?.pendingConflict?.kind).toBe('file');
    return task?.pendingConflict?.conflictId ?? '';
  });
  // A task counts as running while its question is open; its attempt goes along with the answer.
  const { taskId, attempt } = await newest('running');
  const answered = await program.page.evaluate(
    (answer) => window.localTransfer.resolveConflict({ ...answer, decision: 'overwrite' }),
    { taskId, attempt, conflictId },
  );
  expect(answered.ok).toBe(true);
  await newest('completed');
  expect([readdirSync(from), readdirSync(to), readFileSync(join(to, 'file'), 'utf8')]).toEqual([
    [],
    ['file'],
    'new',
  ]);

  makeEndless(join(from, 'large'));
  await paste([join(from, 'large')], to);
  // The quit has to meet a copy that has really begun to write.
  await until(async () => expect((await newest('running')).completedBytes).toBeGreaterThan(0));
  // The page may go ahead of its answer.
  const quitting = program.page.evaluate(() => window.app.quit()).catch(() => {});
  const question = program.page.getByRole('dialog', { name: label('extra.ending.title') });
  await question.getByRole('button', { name: label('extra.ending.confirm') }).click();
  await quitting;
  await program.ended;
  program = await startProgram({ display, home: join(folder, 'home') });
  // The new program can't tell how the task ended, yet lists no partial file, and the folder is
  // soon back to the one file it had.
  expect(await newest('unknown')).toMatchObject({ partialFiles: [] });
  await expect.poll(() => readdirSync(to)).toEqual(['file']);
});

test('what was typed into a file and not saved goes with it to another folder, under whatever name', async () => {
  const [from, to] = [join(folder, 'typed'), join(folder, 'target')];
  for (const path of [from, to]) {
    mkdirSync(path);
    writeFileSync(join(path, 'notes'), 'old');
  }
  const open = (path: string) =>
    program.page.evaluate(async (path) => {
      const text = await window.localFile.readText({ path, requestId: crypto.randomUUID() });
      if (!text.ok) throw new Error(text.error);
      return text.data;
    }, path);
  const { documentId, version } = await open(join(from, 'notes'));
  const draft = { documentId, version, text: 'typed', revision: 1 };
  await program.page.evaluate((draft) => window.localFile.saveDraft(draft), draft);
  // The name is taken in the target, so the file arrives as 'notes (1)'.
  await paste([join(from, 'notes')], to, 'keep-both', 'move');
  await newest('completed');
  // Until then it belongs to the text that is open.
  await program.page.evaluate((id) => window.localFile.closeText(id), documentId);
  // The draft has followed the moved file to its new name, and the file that had the name before
  // gets nothing of it.
  expect((await open(join(to, 'notes (1)'))).recovery).toMatchObject({ text: 'typed' });
  expect((await open(join(to, 'notes'))).recovery).toBeNull();
});
