/** Puts what the FTP screen sends and fetches into the one queue of transfers, and waits for its end. */
import { basename, join, posix } from 'node:path';
import { isSafePathName } from 'basic-ftp/dist/safePathNames.js';
import { Refusal } from '../../../common/errors';
import { say, sayNames } from '../../../common/say';
import {
  FTP_CANCELED,
  FtpFileType,
  type FtpRemoteItem,
  type FtpReplacement,
  FtpUploadSource,
} from '../../../types/ftp_session';
import { fromRoot } from '../../ftp/files';
import { namesIn } from '../../ftp/listing';
import { type FtpLine, type FtpSession, ftpSessions } from '../../ftp/sessions';
import { requirePath } from '../../remote_path';
import type { TransferItem } from '../execution';
import { newTask } from '../new_task';
import { AGREED_BEFOREHAND } from '../state';
import { transfers } from '../transfers';
import type { TransferDirection } from '../types';
import { withoutCase } from './alike_names';
import { requireItems } from './downloads';
import { ftpConnection } from './ftp_connection';
import type { FtpTransfer } from './ftp_transfer';
import type { Agreement } from './moved_item';
import { type FtpItemOptions, newFtpTransfer } from './new_ftp_transfer';
import { SentPaths } from './sent_paths';
import { requirePaths } from './uploads';

interface Asked extends TransferItem {
  isDirectory: boolean | null;
  options: FtpItemOptions;
}

/**
 * How old the list of the names that are taken in the target folder may be when the next file of a batch is compared
 * with it.
 */
const LISTED_MS = 10_000;

/**
 * Gives a function that tells whether the file or folder at a path may replace the one of its name at the
 * target. Without a list each may.
 */
function agreementsIn(replacing: FtpReplacement[] | undefined): (path: string) => Agreement {
  const agreed = new Map(replacing?.map(({ path, standing }) => [path, standing]));
  return (path) => ({ mayReplace: !replacing || agreed.has(path), agreedOn: agreed.get(path) });
}

export async function upload(
  ftpId: string,
  remoteDir: string,
  paths: string[],
  source: number,
  replacing?: FtpReplacement[],
): Promise<void> {
  const session = ftpSessions().get(ftpId);
  requirePath(remoteDir, say('REMOTE_PATH_MISSING'));
  if (!Object.values(FtpUploadSource).some((one) => one === source))
    throw new Refusal(say('UPLOAD_KIND_INVALID'));
  requirePaths(paths);
  const directory = fromRoot(remoteDir);
  let list: ReturnType<typeof namesIn> | undefined;
  let listedAt = Number.POSITIVE_INFINITY;
  // Files whose turn comes at about the same time share one list. If the connection was lost during the
  // request, the next file asks for the list anew.
  const taken = (line: FtpLine) => {
    const ask = async () => {
      listedAt = Number.POSITIVE_INFINITY;
      const names = await namesIn(line, directory);
      listedAt = performance.now();
      return names;
    };
    const isOld = performance.now() - listedAt > LISTED_MS;
    list = isOld || !list ? ask() : list.catch(ask);
    return list;
  };
  const agreementOn = agreementsIn(replacing);
  const batch = { taken, sentPaths: new SentPaths() };
  const asked = paths.map((path): Asked => {
    const filename = basename(path);
    const targetPath = posix.join(directory, filename);
    const options = { ...batch, ...agreementOn(path) };
    return { sourcePath: path, targetPath, filename, isDirectory: null, options };
  });
  await runBatch(session, 'upload', asked);
}

export async function download(
  ftpId: string,
  localDir: string,
  remotes: FtpRemoteItem[],
  replacing?: FtpReplacement[],
): Promise<void> {
  const session = ftpSessions().get(ftpId);
  requirePath(localDir, say('LOCAL_PATH_MISSING'));
  requireItems(remotes);
  const made = new Map();
  const agreementOn = agreementsIn(replacing);
  const asked = remotes.map(({ path, type }): Asked => {
    const sourcePath = fromRoot(path);
    const filename = posix.basename(sourcePath);
    // The name comes from the server, and one that leads elsewhere is refused before anything is written.
    const targetPath = join(localDir, isSafePathName(filename) ? filename : '_');
    const isDirectory = type === FtpFileType.directory;
    const options = { type, made, ...agreementOn(path) };
    return { sourcePath, targetPath, filename, isDirectory, options };
  });
  await runBatch(session, 'download', asked);
}

/**
 * Ends all uploads or all downloads of a session. Transfers over connections of their own outlive the
 * session's connection, and are ended all the same.
 */
export function cancelTransfers(ftpId: string, direction: TransferDirection): void {
  if (!transfers().queue.cancel(ftpId, direction)) ftpSessions().get(ftpId);
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it looks for
const isOneLine = (path: string) => !/[\0-\x1f\x7f]/.test(path);

/**
 * Queues the items and waits for their end. One that fails ends none of the others. The person is told the
 * first failure.
 */
async function runBatch(session: FtpSession, direction: TransferDirection, asked: Asked[]): Promise<void> {
  // The record of a transfer takes only paths of one line.
  const odd = asked.filter(({ sourcePath, targetPath }) => !isOneLine(sourcePath) || !isOneLine(targetPath));
  const paths = sayNames(odd.map(({ filename }) => filename));
  if (paths) throw new Refusal(say('FTP_NAMES_WITH_BREAKS', { paths }));

  const { sources, queue } = transfers();
  const connection = ftpConnection(session);
  const source = sources.ensure(connection);
  const begun: FtpTransfer[] = [];
  const byName = new Map<string, FtpTransfer>();
  const now = Date.now();
  queue.admit(
    source,
    asked.map(({ options, ...files }) => ({
      task: {
        ...newTask(files, direction, source, session.id, now),
        ...(options.mayReplace && { agreement: AGREED_BEFOREHAND }),
      },
      connection,
      allowOverwrite: true,
      standing: null,
      mayRiskOld: false,
      agreedAt: now,
      checkTarget: async () => [],
      makeExecution(order) {
        const name = withoutCase(files.filename);
        const earlier = byName.get(name)?.whenOver;
        const transfer = newFtpTransfer(order, session, { ...options, earlier });
        byName.set(name, transfer);
        begun.push(transfer);
        return transfer;
      },
    })),
  );
  await Promise.all(begun.map(({ whenOver }) => whenOver));
  for (const { failure, task, isCutOff } of begun) {
    if (isCutOff) throw new Refusal(say('FTP_GOES_ON'));
    if (failure) throw failure;
    if (task.state === 'canceled') throw new Refusal(FTP_CANCELED);
  }
}
