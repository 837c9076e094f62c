/*
 * Checks that a folder or file transfer over FTP never overwrites what somebody else has changed
 * at the target since the person agreed. The tests run real uploads and downloads against a
 * server, change files at the target at chosen moments, and then look at three things: the texts
 * on the disk, the outcome of the call and the records of the tasks. Files that were passed over
 * appear in `leftOut`, and a retry through `Sftp` first asks about them and then replaces just
 * those. The order of the waits matters, since each one fixes how far the transfer has come before
 * the next change.
 */
import { randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { useFtpTransfers } from '../../../../test/peers/ftp_transfers';
import { agreeing } from '../../../../test/peers/person';
import { until } from '../../../../test/peers/until';
import { canRunFtpServer } from '../../../../test/peers/vsftpd';
import { FtpOperator } from '../../../services/ftp';
import { Sftp } from '../../../services/sftp';

const { given, told, names, handles, connect, tasks } = useFtpTransfers();

describe.runIf(canRunFtpServer)('what somebody has changed meanwhile', () => {
  test.each([
    ['upload', 'cut'],
    ['upload', 'silent'],
    ['download', 'cut'],
    ['download', 'silent'],
  ] as const)(
    'what a cut has left of a folder is completed around what somebody has changed: %s over a line that is %s',
    async (direction, how) => {
      const { server, line, ftpId, local } = await connect(1_000_000, how === 'silent');
      const isUpload = direction === 'upload';
      // Random bytes, so that the comparison at the end also notices a piece that was resumed at
      // the wrong place.
      const large = randomBytes(3_000_000);
      const pages = ['index.php', 'style.css', 'zoo.html'];
      // This file's turn comes after all files above it.
      const last = 'inner/last.html';
      mkdirSync(join(local, 'site/inner'), { recursive: true });
      for (const name of [...pages, last]) {
        // The sending side holds "new" and the receiving side "old", so every small file has
        // something to replace, and its text tells which version stands there.
        writeFileSync(join(local, 'site', name), isUpload ? 'new' : 'old');
        server.write(`site/${name}`, isUpload ? 'old' : 'new');
      }
      if (isUpload) writeFileSync(join(local, 'site/large'), large);
      else server.write('site/large', large);
      const [from, to] = isUpload ? [local, server.home] : [server.home, local];
      const source = join(from, 'site');
      const text = (name: string) => readFileSync(join(to, 'site', name), 'utf8');
      const texts = () => pages.map(text);
      const moved = told(
        isUpload
          ? FtpOperator.upload(ftpId, to, [source], 1)
          : FtpOperator.download(ftpId, to, [{ path: source, type: 2 }]),
      );
      // From here on the three pages have arrived, while "inner/last.html" is still the old one.
      await until(() => expect(texts()).toEqual(['new', 'new', 'new']));
      // The answer to this request comes after the one to the last file.
      await names(ftpId, server.home);
      // Two of these had already been replaced by the transfer and one was still waiting for its
      // turn, so both kinds of change are covered. "style.css" is left alone, to show that the
      // rest is completed.
      const changed = ['index.php', 'zoo.html', last];
      for (const name of changed) writeFileSync(join(to, 'site', name), 'theirs');
      if (how === 'cut') line.cut();
      else line.fallSilent();
      // The outcome isn't checked here: a batch that is cut off ends its call with a refusal,
      // while the task itself goes on and completes.
      await moved;
      await until(() => expect(tasks()).toMatchObject([{ state: 'completed' }]));
      expect([...texts(), text(last)]).toEqual(['theirs', 'new', 'theirs', 'theirs']);
      expect(readFileSync(join(to, 'site/large')).equals(large)).toBe(true);
      const errorCode = 'SFTP_TRANSFER_TARGET_CHANGED';
      // Any of the changed files may have been found first.
      const files = expect.arrayContaining(changed.map((file) => ({ file, errorCode })));
      expect(tasks()).toMatchObject([{ leftOut: { count: 3, files } }]);

      // Only the files that were left out are asked about, and replaced after a yes.
      writeFileSync(join(to, 'site/style.css'), 'theirs');
      // "style.css" had arrived properly and wasn't left out, so the retry must keep the text it
      // has just been given, while the three others become "new".
      const { token, conflicts } = await given(agreeing(Sftp.prepareTransferRetries({ tasks: tasks() })));
      expect(conflicts).toMatchObject([{ conflict: true }]);
      const taskIds = tasks().map(({ taskId }) => taskId);
      await given(Sftp.retryTransfers({ token, taskIds, allowOverwrite: true }));
      // A task that still left files out would give its `leftOut` here instead of "completed".
      await until(() => expect(tasks().map(({ state, leftOut }) => leftOut ?? state)).toEqual(['completed']));
      expect([...texts(), text(last)]).toEqual(['new', 'theirs', 'new', 'new']);
    },
  );

  test.each(['upload', 'download'] as const)(
    'what has come or changed since the question stays, and a retry asks about it: %s',
    async (direction) => {
      const { server, ftpId, local } = await connect(100_000_000);
      const names = ['agreed', 'changed', 'free', 'site/page'];
      mkdirSync(join(local, 'site'));
      const isUpload = direction === 'upload';
      for (const name of names) {
        writeFileSync(join(local, name), isUpload ? 'new' : 'theirs');
        server.write(name, isUpload ? 'theirs' : 'new');
      }
      const [from, to] = isUpload ? [local, server.home] : [server.home, local];
      const [agreed = '', ...others] = ['agreed', 'changed', 'free', 'site'].map((name) => join(from, name));
      const items = [agreed, ...others].map((path) => ({ path, type: path.endsWith('site') ? 2 : 1 }));
      const check = isUpload && (await given(FtpOperator.checkUploadConflictForPaths(ftpId, to, [agreed])));
      // Only the check before an upload gives a `standing`. The download passes none for this
      // file, so its version isn't compared and the yes alone is enough.
      const seen = check
        ? check.conflicts.map(({ standing }) => ({ path: agreed, standing }))
        : [{ path: agreed }];
      // No real version reads "as it was", so this file counts as changed since the yes. "free"
      // and "site" are missing from the list, which means that nobody has agreed to replace them.
      const replacing = [...seen, { path: join(from, 'changed'), standing: 'as it was' }];
      const moved = await told(
        isUpload
          ? FtpOperator.upload(ftpId, to, [agreed, ...others], 2, replacing)
          : FtpOperator.download(ftpId, to, items, replacing),
      );
      // Several items fail, and the call reports the first failure. "agreed" went through, so that
      // is the one of "changed".
      expect(moved).toBe('SFTP_TRANSFER_TARGET_CHANGED');
      const stay = ['theirs', 'theirs', 'theirs'];
      expect(names.map((name) => readFileSync(join(to, name), 'utf8'))).toEqual(['new', ...stay]);
      const left = tasks().filter(({ state }) => state !== 'completed');
      const { conflicts } = await given(Sftp.prepareTransferRetries({ tasks: left }));
      // One conflict each for "changed", "free" and "site"; "agreed" is completed and filtered
      // out.
      expect(conflicts.map(({ conflict }) => conflict)).toEqual([true, true, true]);
    },
  );

  test('what somebody saves in a folder that is being replaced stays, and all else of it arrives', async () => {
    const { server, ftpId, local } = await connect(4_000_000);
    const site = join(local, 'site');
    mkdirSync(join(site, 'inner'), { recursive: true });
    writeFileSync(join(site, 'large'), Buffer.alloc(20_000_000));
    writeFileSync(join(site, 'inner/last'), 'new');
    writeFileSync(join(site, 'small'), 'new');
    const large = server.write('site/large', 'old');
    const moved = told(FtpOperator.upload(ftpId, server.home, [site], 1));
    // Waits until the large file is on its way, so that the next change hits a file whose
    // replacement has begun.
    await until(() => expect(handles().events('ftp_upload').at(-1)).toMatchObject({ fileName: large }));
    server.write('site/large', 'theirs');
    const text = (name: string) => readFileSync(join(server.home, 'site', name), 'utf8');
    await until(() => expect(text('small')).toBe('new'));
    // The new file is shorter than what has arrived, as if the transfer had been cut off.
    server.write('site/small', 'my');
    // This change is surely later than the person's yes, also by a clock of whole seconds.
    await until(() => expect(tasks()[0]?.completedBytes).toBeGreaterThan(12_000_000));
    // More than 12,000,000 of the 20,000,000 bytes of "large" have moved, and this file in the
    // inner folder still waits for its turn.
    server.write('site/inner/last', 'theirs');
    // Files that were left out don't make the upload fail: the call ends without an error, and
    // only the record names them.
    expect(await moved).toBe(null);
    expect([text('large'), text('small'), text('inner/last')]).toEqual(['theirs', 'my', 'theirs']);
    const errorCode = 'SFTP_TRANSFER_TARGET_CHANGED';
    // "small" is missing on purpose: it had arrived before somebody changed it, so nothing was
    // left out there.
    const files = [{ file: 'large', errorCode }];
    expect(tasks()).toMatchObject([
      { state: 'completed', leftOut: { files: [...files, { file: 'inner/last', errorCode }] } },
    ]);
    const { token, conflicts } = await given(Sftp.prepareTransferRetries({ tasks: tasks() }));
    expect(conflicts).toMatchObject([{ conflict: true }]);
    // A file may change again before the retry, as a log does all the time.
    server.write('site/large', 'theirs, and more');
    const taskIds = tasks().map(({ taskId }) => taskId);
    await given(Sftp.retryTransfers({ token, taskIds, allowOverwrite: true }));
    // The second attempt sends "inner/last" but leaves "large" out again, because the yes was
    // given for the text that stood there before.
    await until(() =>
      expect(tasks()).toMatchObject([{ attempt: 2, state: 'completed', leftOut: { files } }]),
    );
    expect(text('large')).toBe('theirs, and more');
  });
});
