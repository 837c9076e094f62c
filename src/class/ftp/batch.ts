import { sendToPage } from '../../common/common';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { type FtpTransferEvent, FtpTransferStatus } from '../../types/ftp_session';
import { type TransferOptions, TransferProgress } from './data_transfer';
import { LeftOut } from './left_out';
import type { Direction, FtpSession } from './sessions';

/** Folders of small files would fill the line to the page. */
const NEWS_EVERY_MS = 200;

/** A file or folder that has been looked into. */
export interface PreparedItem {
  totalBytes: number;
  move(options: TransferOptions): Promise<void>;
}

export interface BatchItem {
  name: string;
  /** Gives why the item can't be transferred, where it is of such a kind; the others go on. */
  prepare(signal: AbortSignal, leftOut: LeftOut): Promise<PreparedItem | string>;
}

/** Of several files with one name each would take the place of the one before. */
export function requireOwnNames(names: string[]): void {
  if (new Set(names).size < names.length) throw new Refusal(say('PASTE_SAME_NAMES'));
}

/** Moves one after the other, and tells the page how far each is. The first failure ends it. */
export function runBatch(session: FtpSession, direction: Direction, items: BatchItem[]): Promise<void> {
  return session.transfer(direction, async (signal) => {
    for (const { name, prepare } of items) {
      signal.throwIfAborted();
      const about = { ftpId: session.id, name, fileName: name };
      const send = (event: FtpTransferEvent) => sendToPage(`ftp_${direction}`, event);
      send({ ...about, status: FtpTransferStatus.pending });
      const leftOut = new LeftOut();
      const item = await prepare(signal, leftOut);
      if (typeof item === 'string') {
        send({ ...about, status: FtpTransferStatus.failed, error: item });
        continue;
      }
      const { totalBytes: total } = item;
      const progress = trackProgress(total, (news) =>
        send({ ...about, ...news, type: direction, total, status: FtpTransferStatus.running }),
      );
      await item.move({ signal, progress });
      const error = leftOut.told || undefined;
      send({ ...about, status: FtpTransferStatus.success, total, progress: 100, error });
    }
  });
}

interface ProgressNews {
  fileName: string;
  progress: number;
  bytes: number;
  bytesOverall: number;
}

/** A server takes what is sent in bursts. What is told as the speed is that of the last seconds. */
const SPEED_OVER_MS = 5000;

/** Only the end itself is told as 100 percent. */
function trackProgress(total: number, onNews: (news: ProgressNews) => void): TransferProgress {
  const tracker = new TransferProgress();
  let first = { time: performance.now() - NEWS_EVERY_MS, bytes: 0 };
  const told = [first];
  tracker.reportTo(({ bytesOverall }) => {
    const time = performance.now();
    const progress = (bytesOverall / total) * 100;
    if (time - (told.at(-1) ?? first).time < NEWS_EVERY_MS || !(progress < 100)) return;
    while (told[0] && time - told[0].time > SPEED_OVER_MS) first = told.shift() ?? first;
    const bytes = Math.round(((bytesOverall - first.bytes) * 1000) / (time - first.time));
    told.push({ time, bytes: bytesOverall });
    onNews({ fileName: tracker.fileName, progress, bytes, bytesOverall });
  });
  return tracker;
}
