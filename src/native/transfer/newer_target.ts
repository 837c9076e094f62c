/** Files in the way that somebody has changed after the person had agreed to replace them. */
import { type BigIntStats, readlinkSync } from 'node:fs';
import { digestOf } from './file_copy';
import type { Ledger } from './ledger';
import type { TransferFolder } from './transfer_folder';

interface Place {
  folder: TransferFolder;
  name: string;
  info: BigIntStats;
}

const NS_IN_MS = 1_000_000n;

/** A file that was put there from elsewhere may have an old time of its own, so the later of its two times counts. */
export const isChangedAfter = ({ ctimeNs, mtimeNs }: BigIntStats, time: number): boolean =>
  (ctimeNs > mtimeNs ? ctimeNs : mtimeNs) / NS_IN_MS > Math.floor(time);

/** Tells whether two files, or two links, hold the same. */
export async function holdSame(one: Place, other: Place, ledger: Ledger): Promise<boolean> {
  const places = [one, other];
  if (places.every(({ info }) => info.isSymbolicLink())) {
    const [text, otherText] = places.map(({ folder, name }) =>
      readlinkSync(folder.folder.pathTo(name), 'buffer'),
    );
    return text?.equals(otherText ?? Buffer.of()) === true;
  }
  if (!places.every(({ info }) => info.isFile()) || one.info.size !== other.info.size) return false;
  using file = one.folder.folder.open(one.name);
  using otherFile = other.folder.folder.open(other.name);
  return (await digestOf(file, ledger)) === (await digestOf(otherFile, ledger));
}
