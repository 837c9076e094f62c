/** Whoever says yes to a transfer has seen what is there then. What somebody saves after that stays, whatever becomes of the transfer. */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, statSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startSlowLine } from '../peers/slow_line';
import { accessByKey, startSshServer } from '../peers/sshd';
import { until } from '../peers/until';
import { accessToFtp, canRunFtpServer, startFtpServer } from '../peers/vsftpd';
import { removeFolder } from '../remove_folder';
import { label } from './label';
import { startProgram } from './program';
import { sftpCalls } from './sftp_calls';

/** It is moved before the others or beside them, and keeps the transfer going for as long as the test wants. */
const FILM = 'a film';
/**
 * The order matters: the first page is left alone, the second is saved while the transfers run and
 * the third once the program is dead. `PAGES.slice(1)` and the texts expected at the end rely on
 * it.
 */
const PAGES = ['index.html', 'saved during the transfer.html', 'saved after a crash.html'] as const;

test.runIf(canRunFtpServer)(
  'what is saved after the yes is written over neither by the transfer nor by its retry, which asks nothing',
  async () => {
    const home = mkdtempSync(join(tmpdir(), 'kv-saved-'));
    // vsftpd counts this rate in bytes per second, so a film of 100,000,000 bytes takes about 100
    // seconds, long enough to be caught halfway.
    const [ssh, ftp] = await Promise.all([startSshServer(), startFtpServer(['local_max_rate=1000000'])]);
    const line = await startSlowLine(ssh.port, 1_000_000);
    let program = await startProgram({ home });
    onTestFinished(async () => {
      line.close();
      await Promise.all([program.stop(), ssh.stop(), ftp.stop()]);
      removeFolder(home);
    });
    // A function rather than the page itself, since the restart below brings a new page.
    const { given, told } = sftpCalls(() => program.page);

    const copies = join(home, 'copies');
    mkdirSync(copies);
    const [sshUp, ftpUp, copied] = ['ssh up', 'ftp up', 'copied'].map((name) => join(home, name)) as [
      string,
      string,
      string,
    ];
    const [sshDown, ftpDown] = [join(ssh.home, 'ssh down'), join(ftp.home, 'ftp down')];
    // Two uploads, two downloads and a local copy, as pairs of a folder and where it goes. What
    // ends up in `targets` are the destination paths, such as 'ssh up' inside the SSH server's
    // home.
    const targets = [
      [sshUp, ssh.home],
      [sshDown, home],
      [ftpUp, ftp.home],
      [ftpDown, home],
      [copied, copies],
    ].map(([from = '', into = '']) => {
      const to = join(into, basename(from));
      for (const [folder, text] of Object.entries({ [from]: 'new', [to]: 'old' })) {
        mkdirSync(folder);
        for (const page of PAGES) writeFileSync(join(folder, page), text);
      }
      writeFileSync(join(from, FILM), '');
      // Growing an empty file this way writes no data. The local copy has no slow line to hold it
      // back, so its film gets 2 ** 36 bytes, 64 GiB.
      truncateSync(join(from, FILM), from === copied ? 2 ** 36 : 100_000_000);
      return to;
    });
    // The test's own user made these folders; this gives them to the owner of the server's home.
    // With `sh -c`, `$0` is the argument after the script, and `*` stays outside the quotes so
    // that it expands.
    for (const server of [ssh, ftp])
      execFileSync('sh', ['-c', 'chown -R --reference "$0" "$0"/*', server.home]);

    // `port` comes after the spread to replace the server's own, so that the connection runs
    // through the slow line.
    const access = { ...accessByKey(ssh), port: line.port, name: 'ssh', osType: 0, homeDir: ssh.home };
    await program.page.evaluate((fields) => window.terminal.add(fields, '1'), access);
    const ftpAccess = accessToFtp(ftp);
    await program.page.evaluate((fields) => window.ftp.add(fields, '2'), { ...ftpAccess, name: 'ftp' });
    const openFiles = async () => {
      await program.page.getByRole('treeitem', { name: 'ssh' }).click({ button: 'right' });
      await program.page.getByRole('menuitem', { name: label('word.files') }).click();
    };
    await openFiles();
    await program.page.getByRole('button', { name: label('trust.unknown.trust') }).click();
    const termId = await given('connectionById', '1');
    await until(async () => expect(await told('readdir', termId, ssh.home)).toBeInstanceOf(Array));

    // The check runs while the target still holds 'old', and its token goes along with
    // `allowOverwrite` as the yes.
    const upload = await given('checkUploadConflictForPaths', termId, ssh.home, [sshUp]);
    await given('upload', termId, ssh.home, [sshUp], 2, { token: upload.token, allowOverwrite: true });
    const download = await given('checkDownloadConflictForPaths', termId, home, [sshDown]);
    await given('download', termId, home, [sshDown], { token: download.token, allowOverwrite: true });
    await program.page.evaluate(
      async ([login, up, there, down, here, path, targetPath]) => {
        const { ftpOperator, localTransfer } = window;
        const connected = await ftpOperator.connect(login, '2');
        const written = await localTransfer.writeClipboard({ operation: 'copy', paths: [path] });
        if (!connected.ok || !written.ok) throw new Error(JSON.stringify([connected, written]));
        // Left without `await` so that `evaluate` can return while the film is still on its way.
        void ftpOperator.upload(connected.data, there, [up], 1);
        void ftpOperator.download(connected.data, here, [{ path: down, type: 2 }]);
        const paste = { requestId: crypto.randomUUID(), token: written.data.token, targetPath };
        await localTransfer.pasteClipboard({ ...paste, conflictPolicy: 'overwrite' });
      },
      [ftpAccess, ftpUp, ftp.home, ftpDown, home, copied, copies] as const,
    );
    const tasksOf = async (serverId: string) => {
      const source = await given('resolveTransferSource', { serverId });
      return (await given('listTransferTasks', { sourceId: source?.sourceId ?? '' })).tasks;
    };
    // A failed listing counts as no tasks, so the `until` loops below ask again.
    const localTasks = () =>
      program.page.evaluate(async () => {
        const list = await window.localTransfer.list();
        return list.ok ? list.data.tasks : [];
      });
    const tasks = async () => [...(await tasksOf('1')), ...(await tasksOf('ftp:2')), ...(await localTasks())];
    await until(async () => {
      // The pages come to nine bytes per folder, so more than 100,000 means the film is under way.
      // Five such tasks are expected: two for SSH, two for FTP and one local.
      const begun = (await tasks()).filter(({ completedBytes }) => completedBytes > 100_000);
      expect(begun).toHaveLength(targets.length);
    });
    const save = (page: string) => {
      for (const to of targets) writeFileSync(join(to, page), 'theirs');
    };
    save(PAGES[1]);
    // SIGKILL gives the program no chance to finish or tidy up. The third page is saved after its
    // end, with no transfer running.
    program.process.kill('SIGKILL');
    await program.ended;
    await program.stop();
    save(PAGES[2]);
    // A smaller source makes the retry quick, and the 1000 bytes checked at the end can't be left
    // over from the first run.
    for (const from of [sshUp, sshDown, ftpUp, ftpDown, copied]) truncateSync(join(from, FILM), 1000);

    program = await startProgram({ home });
    const { page } = program;
    // Whoever goes on to the next server at once doesn't keep the first one from looking at its folders.
    const retryAll = async () => {
      await page.getByRole('button', { name: '传输任务（未完成' }).click();
      await page.getByRole('button', { name: label('sftpTransfer.retryAll') }).click();
    };
    await openFiles();
    await retryAll();
    await page.getByRole('button', { name: 'FTP', exact: true }).first().click();
    await page.getByRole('treeitem', { name: 'ftp' }).dblclick();
    await retryAll();
    const [copy] = await localTasks();
    // The retry takes the attempt number along with the task's id, so both come from a listing
    // made after the restart.
    const { taskId = '', attempt = 0 } = copy ?? {};
    await page.evaluate((task) => window.localTransfer.retry(task), { taskId, attempt });

    const left = PAGES.slice(1).toSorted();
    await until(async () => {
      const moved = [...(await tasksOf('1')), ...(await tasksOf('ftp:2'))];
      // Sorted on both sides, because the order of the report doesn't count. The server tasks name
      // the pages they left out; the local copy marks them as failed items instead.
      const named = moved.map(({ leftOut }) => leftOut?.files.map(({ file }) => file).toSorted());
      expect(named).toEqual([left, left, left, left]);
      const [copy] = await localTasks();
      const failed = copy?.items.filter(({ status }) => status === 'failed') ?? [];
      expect(failed.map(({ sourcePath }) => basename(sourcePath)).toSorted()).toEqual(left);
    });
    for (const to of targets) {
      const texts = PAGES.map((name) => readFileSync(join(to, name), 'utf8'));
      // 'new' shows that the yes was acted on for the page nobody touched; 'theirs' shows that
      // neither run wrote over the saved ones.
      expect(texts).toEqual(['new', 'theirs', 'theirs']);
      expect(statSync(join(to, FILM)).size).toBe(1000);
    }
  },
);
