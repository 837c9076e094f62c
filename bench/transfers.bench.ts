// Keys typed in a terminal while five files transfer and the history is full, beside the same keys at rest.
import { mkdirSync, mkdtempSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { JsonStore } from '../src/class/storage/json_store';
import { TransferHistory } from '../src/class/transfer/history';
import { newTask } from '../src/class/transfer/new_task';
import type { TransferTask, TransferTaskDto } from '../src/class/transfer/types';
import { common } from '../src/common/common';
import type { Shell } from '../src/shell/types';
import { accessByKey, PROMPT, startSshServer } from '../test/peers/sshd';
import { removeFolder } from '../test/remove_folder';
import { startMeasuredProgram } from './measured_program';
import { compareSlowest } from './report';
import { openTypedPane } from './typed_pane';

/**
 * A full history is written to disk and five huge files are made before the program starts. The
 * page then begins uploading them, and each round types the same keys twice in one terminal, first
 * with the uploads paused and then with them running. Both sets of times come from the same
 * program with the same history, so they differ by the running transfers.
 */
const ROUNDS = 4;
const KEYS = 25;
const FILES = 5;
/** None of them ends while keys are typed. */
const FILE_BYTES = 2 ** 40;
/**
 * Each task holds the path twice, as source and as target: 500 × 2 × 7001 characters are about 7
 * MB.
 */
const HISTORY = { tasks: 500, pathLength: 7000 };

const home = mkdtempSync(join(tmpdir(), 'kv-bench-'));
// Has to be finished before the program starts with this home.
fillHistory(join(home, 'data'));
const files = Array.from({ length: FILES }, (_, index) => join(home, `${index}`));
for (const file of files) {
  writeFileSync(file, '');
  // Extending an empty file only sets its size, so 1 TiB takes up hardly any disk and reads as
  // zeros.
  truncateSync(file, FILE_BYTES);
}
const server = await startSshServer();
const program = await startMeasuredProgram({ home });
server.trustIn(program.dataDir);
const { press, timeDrawn } = await openTypedPane(program, server);
await program.run(startUploads, { access: accessByKey(server), files, target: server.home });

const busy: number[] = [];
const quiet: number[] = [];
// Four rounds of 25 keys give 100 times for each state, and alternating spreads slow changes of
// the machine over both.
for (let round = 0; round < ROUNDS; round++) {
  for (const [times, action] of [
    [quiet, 'pause'],
    [busy, 'resume'],
  ] as const) {
    // Returns only when every upload has reached the state; the wait after it lets the program
    // settle.
    await program.run(controlAll, action);
    await wait(2000);
    for (let typed = 1; typed <= KEYS; typed++) {
      times.push(await timeDrawn(PROMPT + 'x'.repeat(typed), () => press('x')));
      await wait(50);
    }
    // Empties the line, since the next series expects the prompt followed by a single `x`.
    await press('ctrl+u');
  }
}
compareSlowest('typed key beside five uploads and 7 MB of history', busy, quiet, 'at most 30 ms more');
// The last round leaves the uploads running, so the program ends before its server and the files
// go last.
await program.stop();
await server.stop();
removeFolder(home);

/** As the program would have left it. */
function fillHistory(userData: string): void {
  mkdirSync(join(userData, 'db'), { recursive: true });
  // Both are set before the history is created, which isn't told the folder itself.
  common.shell = { facts: { userData } } as Shell;
  common.deviceStore = new JsonStore({ file: join(userData, 'device-state.json'), defaults: {} });
  // Nobody listens to this history, so its callbacks do nothing or hand back what they get.
  const history = new TransferHistory({
    publish() {},
    decorate: (task) => task as TransferTaskDto,
    protectedSources: () => [],
  });
  const fingerprint = '0'.repeat(64);
  const source = history.createSource({ serverId: null, kind: 'adhoc', label: 'old', fingerprint });
  const path = `/${'x'.repeat(HISTORY.pathLength)}`;
  const item = { sourcePath: path, targetPath: path, filename: 'x', isDirectory: false };
  const ended = (): TransferTask => ({
    ...newTask(item, 'upload', source, 'old', Date.now()),
    state: 'failed',
    endedAt: Date.now(),
  });
  // `ended` is called once per entry, so each is a task of its own. With a failed state and an end
  // time they count as past transfers, not as work to do.
  history.enqueue(Array.from({ length: HISTORY.tasks }, ended));
  // Closes this process's handle on the database before the program opens it.
  common.transferDataSource?.$client.close();
}

/** Runs in the page, as the next one. */
async function startUploads(request: {
  access: ReturnType<typeof accessByKey>;
  files: string[];
  target: string;
}): Promise<void> {
  // `bench` is the key by which `controlAll` later finds these uploads.
  const { data: termId } = (await window.sftp.connection(request.access, 'bench')) as { data: string };
  const pause = () => new Promise((resolve) => setTimeout(resolve, 100));
  // The connection may be answered before it can list a folder, so the root is tried every 100 ms
  // until that works.
  while (!(await window.sftp.readdir(termId, '/')).ok) await pause();
  const { ok } = await window.sftp.upload(termId, request.target, request.files, 0);
  if (!ok) throw new Error('The uploads were refused.');
}

async function controlAll(action: 'pause' | 'resume'): Promise<void> {
  const source = await window.sftp.resolveTransferSource({ connectionKey: 'bench' });
  if (!source.ok || !source.data) throw new Error('There are no uploads.');
  const { sourceId } = source.data;
  // The tasks are listed anew on each pass, because a request to pause or resume needn't take
  // effect at once. It ends when all of them show the wanted state, which an empty list does
  // immediately.
  for (;;) {
    const listed = await window.sftp.listTransferTasks({ sourceId });
    if (!listed.ok) throw new Error(listed.error);
    const { tasks } = listed.data;
    const done = action === 'pause' ? 'paused' : 'running';
    if (tasks.every(({ state }) => state === done)) return;
    // One that still prepares can't pause yet.
    for (const task of tasks)
      if (task.capabilities[action]) await window.sftp.controlTransfer({ ...task, action });
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
}
