import { type Dirent, opendirSync, readdirSync } from 'node:fs';
import { systemPath, textOfPath } from '../common/byte_names';

/** The names in a folder, read one after the other. */
export interface Names {
  readSync(): Dirent | null;
  closeSync(): void;
}

/** `bufferSize` is the number of entries that the system is asked for at once. */
export function openNames(folder: string | Buffer, bufferSize = 32): Names {
  // Node's types know the names in an open folder as texts only.
  const names = opendirSync(folder, { encoding: 'buffer' as BufferEncoding, bufferSize });
  return {
    readSync() {
      const entry = names.readSync();
      if (entry) entry.name = textOfPath(entry.name as unknown as Buffer);
      return entry;
    },
    closeSync: () => names.closeSync(),
  };
}

/** Reads all entries of a folder at once. */
export function entriesIn(folder: string): { name: string; isDirectory: boolean }[] {
  const entries = readdirSync(systemPath(folder), { withFileTypes: true, encoding: 'buffer' });
  return entries.map((entry) => ({ name: textOfPath(entry.name), isDirectory: entry.isDirectory() }));
}
