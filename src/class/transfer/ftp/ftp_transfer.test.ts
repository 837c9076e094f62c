/*
 * Breaks the line of running FTP uploads and downloads and checks what the next attempt makes of
 * the bytes that had arrived. Each test starts a transfer without awaiting it, waits for the
 * task's byte count to pass a mark, breaks the line and then compares the files on both sides.
 * After a plain cut the task goes on by itself, while a lost session needs an explicit retry. The
 * server's log shows which commands were sent.
 */
import { mkdirSync, readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { useFtpTransfers } from '../../../../test/peers/ftp_transfers';
import { until } from '../../../../test/peers/until';
import { canRunFtpServer } from '../../../../test/peers/vsftpd';
import { FtpOperator } from '../../../services/ftp';

const { told, handles, connect, loseSession, tasks, retryAll } = useFtpTransfers();

/**
 * Gives what follows the verb in each quoted command of the log, in the order of the log, so the
 * same helper reads paths after STOR or RETR and offsets after REST.
 */
const commandsIn = (log: string, verb: string) =>
  [...log.matchAll(new RegExp(`"${verb} (.*)"`, 'g'))].map(([, path = '']) => path);

describe.runIf(canRunFtpServer)('what a cut line leaves', () => {
  test.each(['upload', 'download'] as const)(
    'of a large %s is where it goes on by itself',
    async (direction) => {
      const { server, line, ftpId, local } = await connect(8_000_000);
      const content = Buffer.alloc(16_000_000);
      // Each group of four bytes holds its own offset, so a piece that is resumed at the wrong
      // place makes the comparison below fail.
      for (let at = 0; at < content.length; at += 4) content.writeUInt32LE(at, at);
      const isUpload = direction === 'upload';
      const source = isUpload ? join(local, 'large') : server.write('large', content);
      if (isUpload) writeFileSync(source, content);
      const moved = told(
        isUpload
          ? FtpOperator.upload(ftpId, server.home, [source], 0)
          : FtpOperator.download(ftpId, local, [{ path: source, type: 1 }]),
      );
      await until(() => expect(tasks()[0]?.completedBytes).toBeGreaterThan(9_000_000));
      line.cut();
      // This promise settles with the first attempt. The one that follows by itself is seen in the
      // task list, which is why that is polled next.
      expect(await moved).toContain('正在自动继续');
      await until(() => expect(tasks()).toMatchObject([{ state: 'completed' }]));
      expect(handles().events('ftp')).toEqual([]);
      // Without a resumed transfer there is no REST command, the offset is undefined and the next
      // check fails.
      const [offset] = commandsIn(server.log(), 'REST').map(Number);
      expect(offset).toBeGreaterThan(4_000_000);
      for (const folder of [local, server.home]) {
        // A part left beside the finished file would show up here as a second name.
        expect(readdirSync(folder)).toEqual(['large']);
        expect(readFileSync(join(folder, 'large')).equals(content)).toBe(true);
      }
      // A file that is sent gets the server's time.
      const secondOf = (folder: string) => Math.floor(statSync(join(folder, 'large')).mtimeMs / 1000);
      if (!isUpload) expect(secondOf(local)).toBe(secondOf(server.home));
    },
  );

  test.each([false, true])(
    'replaces a file that somebody has changed since only when asked, whatever time that has: %s',
    async (isChanged) => {
      const { server, line, ftpId, local } = await connect(1_000_000);
      const target = server.write('file', 'old');
      const source = join(local, 'file');
      writeFileSync(source, Buffer.alloc(6_000_000, 'new'));
      const moved = told(FtpOperator.upload(ftpId, server.home, [source], 0));
      await until(() => expect(tasks()[0]?.completedBytes).toBeGreaterThan(1_000_000));
      // Unlike a cut line, this leaves no open session, which hasOnlyLostLine requires, so the
      // task stops as unknown and waits for a retry.
      await loseSession({ server, line });
      await moved;
      expect(tasks()).toMatchObject([{ state: 'unknown', errorCode: 'SFTP_TRANSFER_DISCONNECTED' }]);
      // The unfinished upload hasn't touched the file that it is to replace.
      expect(readFileSync(target, 'utf8')).toBe('old');
      if (isChanged) {
        server.write('file', 'theirs');
        // The file gets an old time, as from a clock that is behind.
        const earlier = new Date(Date.now() - 3_600_000);
        // An hour ago is before the upload was asked for, so comparing times alone would take the
        // file for untouched.
        utimesSync(target, earlier, earlier);
      }
      await retryAll(isChanged);
      expect(readFileSync(target).equals(readFileSync(source))).toBe(true);
    },
  );

  test.each([
    ['upload', ''],
    ['download', ''],
    ['download', 'here'],
    ['download', 'there'],
  ] as const)(
    "of a folder isn't moved again: %s, changed by somebody since: %s",
    async (direction, changed) => {
      const { server, line, ftpId, local } = await connect(300_000);
      const isUpload = direction === 'upload';
      // Gives "10", "inner/11", "12" and so on up to "inner/29": ten files in the folder and ten
      // in its inner one.
      const names = Array.from({ length: 20 }, (_, at) => `${at % 2 ? 'inner/' : ''}${at + 10}`);
      const [from, to] = isUpload ? [local, server.home] : [server.home, local];
      if (isUpload) mkdirSync(join(local, 'site/inner'), { recursive: true });
      for (const name of names) {
        // Each file repeats its own name, so a mix-up shows. Together the 20 files have 4,000,000
        // bytes, and the mark of 2,000,000 below is half of them.
        const content = Buffer.alloc(200_000, name);
        if (isUpload) writeFileSync(join(local, 'site', name), content);
        else server.write(`site/${name}`, content);
      }
      const source = join(from, 'site');
      const moved = told(
        isUpload
          ? FtpOperator.upload(ftpId, to, [source], 1)
          : FtpOperator.download(ftpId, to, [{ path: source, type: 2 }]),
      );
      // The line is cut in the middle of a file: between two files nothing would be lost.
      await until(() => {
        expect(tasks()[0]?.completedBytes).toBeGreaterThan(2_000_000);
        // Reply 150 announces a file's data. As the last line of the log it means that this file
        // hasn't ended yet.
        expect(server.log().trim().split('\n').at(-1)).toContain('"150 ');
      });
      await loseSession({ server, line });
      expect(await moved).toContain('服务器结束了连接');
      // Commands up to here belong to the first attempt and are cut off before counting.
      const before = server.log().length;
      if (changed === 'here') {
        // The other file is as long as before, and surely later, also by a coarse clock.
        const path = join(to, 'site/10');
        writeFileSync(path, Buffer.alloc(200_000, 'theirs'));
        utimesSync(path, new Date(), new Date(Date.now() + 1000));
      }
      if (changed === 'there') {
        // The file gets its time from a clock that is hours behind.
        const path = server.write('site/10', Buffer.alloc(200_000, 'newer'));
        // The size stays the same and the time moves back two hours, so neither a longer file nor
        // a later time gives the change away.
        utimesSync(path, new Date(), new Date(Date.now() - 7_200_000));
      }
      await retryAll();
      const again = commandsIn(server.log().slice(before), isUpload ? 'STOR' : 'RETR');
      expect(again.length).toBeGreaterThan(0);
      // Half of the bytes had arrived, and some of them belong to files that were on their way.
      expect(again.length).toBeLessThan(15);
      for (const name of names) {
        // Only file 10 may differ: a change at the target is kept, and a change at the source is
        // fetched.
        const content = name === '10' ? { '': name, here: 'theirs', there: 'newer' }[changed] : name;
        expect(readFileSync(join(to, 'site', name)).equals(Buffer.alloc(200_000, content))).toBe(true);
      }
    },
  );
});
