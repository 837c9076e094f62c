import { TransferProgress } from '../../ftp/data_transfer';

/** The page is told no more often than this: news of each small file in a folder would be too much for it. */
const NEWS_EVERY_MS = 200;

interface ProgressNews {
  fileName: string;
  progress: number;
  bytes: number;
  bytesOverall: number;
}

/** The speed is that of the last so many milliseconds, since a server takes what is sent in bursts. */
const SPEED_OVER_MS = 5000;

/**
 * Counts the bytes of a transfer. `onNews` is called now and then, and never with 100 percent, which only the
 * end itself is. `onBytes` is called with every change.
 */
export function trackProgress(
  total: number,
  onNews: (news: ProgressNews) => void,
  onBytes: (bytes: number) => void,
): TransferProgress {
  const tracker = new TransferProgress();
  let first = { time: performance.now() - NEWS_EVERY_MS, bytes: 0 };
  const told = [first];
  tracker.reportTo(({ bytesOverall }) => {
    onBytes(bytesOverall);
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
