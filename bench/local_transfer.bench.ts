// Files copied and proved by the program, beside `cp` and a check sum of both sides.
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startMeasuredProgram } from './measured_program';
import { compare } from './report';

/**
 * Times the program's copying of many small files and of one big one against `cp` followed by
 * `sha256sum`. The sources are made once in a temporary folder, and each round copies them into
 * two fresh folders, first through the program's clipboard in the page and then in a shell. Both
 * lists of times go to `compare`, and the temporary folder is removed at the end.
 */
const ROUNDS = 5;

const folder = mkdtempSync(join(tmpdir(), 'kv-bench-'));
mkdirSync(join(folder, 'small'));
// Each file is filled with its own number, 0 to 199, which fits in one byte, so no two have the
// same content.
for (let count = 0; count < 200; count++)
  writeFileSync(join(folder, 'small', `${count}`), Buffer.alloc(64 * 1024, count));
writeFileSync(join(folder, 'large'), Buffer.alloc(1024 ** 3, 'text'));
const program = await startMeasuredProgram();

for (const [source, name, goal] of [
  ['small', '200 files of 64 KB copied and proved', 3],
  ['large', 'one file of 1 GB copied and proved', 1.3],
] as const) {
  const ours: number[] = [];
  const theirs: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const [target, other] = [join(folder, 'ours'), join(folder, 'theirs')];
    for (const path of [target, other]) mkdirSync(path);
    ours.push(await program.run(copy, { path: join(folder, source), targetPath: target }));
    const start = performance.now();
    execFileSync('sh', ['-c', `cp -r ${source} theirs && find ${source} theirs -type f | xargs sha256sum`], {
      cwd: folder,
    });
    theirs.push(performance.now() - start);
    // Without this, `mkdirSync` would throw in the next round, as both folders would still be
    // there.
    for (const path of [target, other]) rmSync(path, { recursive: true });
  }
  compare(name, ours, theirs, `at most ${goal}`);
}
await program.stop();
rmSync(folder, { recursive: true });

/** Runs in the page, from the paste to the news that the copy is whole. */
async function copy({ path, targetPath }: { path: string; targetPath: string }): Promise<number> {
  const { localTransfer, local_transfer_callbacks } = window;
  await localTransfer.list();
  const written = await localTransfer.writeClipboard({ operation: 'copy', paths: [path] });
  if (!written.ok) throw new Error(written.error);
  const { token } = written.data;
  const start = performance.now();
  // Listening starts before the paste, so that a copy that ends at once isn't missed.
  const ended = new Promise<string>((resolve) => {
    const stop = local_transfer_callbacks.on((event) => {
      // The task isn't compared with the paste's `requestId`: the first one that has ended counts,
      // so no other may end meanwhile.
      if (event.type !== 'upsert' || event.task.endedAt === null) return;
      stop();
      resolve(event.task.state);
    });
  });
  const requestId = crypto.randomUUID();
  await localTransfer.pasteClipboard({ requestId, token, targetPath, conflictPolicy: 'ask' });
  if ((await ended) !== 'completed') throw new Error('The copy has failed.');
  return performance.now() - start;
}
