/*
 * Runs a server in the zone of Shanghai that tells local times, and compares the times it lists
 * with those on this disk. The check for conflicts has to teach the zone before the first upload,
 * and a second session has to know it without sending anything.
 */
import { statSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { useFtp } from '../../../test/peers/ftp_calls';
import { accessToFtp, canRunFtpServer, startFtpServer } from '../../../test/peers/vsftpd';
import { localTime } from '../../common/local_time';
import { FtpOperator } from '../../services/ftp';

const { ends, given, handles, open } = useFtp();

test.runIf(canRunFtpServer)(
  'a server that tells its own time has the times of this machine before anything is replaced, and later',
  async () => {
    // Its times run 480 minutes ahead of UTC, which is 32 steps of `ZONE_MINUTES`.
    const server = await startFtpServer(['use_localtime=YES'], undefined, undefined, 'Asia/Shanghai');
    ends.push(() => server.stop());
    const theirs = server.write('page', 'theirs');
    // An hour ago, so this time can't be mistaken for that of a file made during the test.
    const changed = new Date(Date.now() - 3_600_000);
    utimesSync(theirs, changed, changed);
    const sent = join(handles().userData, 'page');
    writeFileSync(sent, 'mine');
    // Sixteen characters are compared, which leaves out the seconds.
    const minute = (date: Date) => localTime(date).slice(0, 'YYYY-MM-DD HH:mm'.length);
    const shown = async (id: string) => {
      const [page] = await given(FtpOperator.list(id, server.home));
      return page?.updateTime?.slice(0, 'YYYY-MM-DD HH:mm'.length);
    };

    const id = await open(accessToFtp(server));
    await given(FtpOperator.checkUploadConflictForPaths(id, server.home, [sent]));
    expect(await shown(id)).toBe(minute(changed));
    await given(FtpOperator.upload(id, server.home, [sent], 0));
    expect(await shown(id)).toBe(minute(statSync(theirs).mtime));
    // Another session has met no new file, and a download keeps the file's time.
    const later = await open(accessToFtp(server));
    // The upload has given the file a new time, so the known one is set again.
    utimesSync(theirs, changed, changed);
    expect(await shown(later)).toBe(minute(changed));
    await given(FtpOperator.download(later, handles().userData, [{ path: theirs, type: 1 }]));
    expect(Math.floor(statSync(sent).mtimeMs / 1000)).toBe(Math.floor(changed.getTime() / 1000));
  },
);
