import { type BigIntStats, readFileSync } from 'node:fs';
import { sha256 } from '../../common/digest';
import { changed } from '../identity';
import type { PosixFolder } from './folder';

/** A whole file, as it was at one moment. */
export interface Text {
  info: BigIntStats;
  digest: string;
  content: Buffer;
}

/** Refuses what is no file, and what somebody writes to meanwhile. */
export function readText(folder: PosixFolder, name: string, maxBytes: number): Text {
  using file = folder.open(name);
  const { info } = file;
  if (!info.isFile() || info.size > maxBytes) throw changed();
  const content = readFileSync(file.descriptor);
  // Network folders tell late of the change that a new name is.
  if (BigInt(content.length) !== info.size || file.info.mtimeNs !== info.mtimeNs) throw changed();
  return { info, content, digest: sha256(content) };
}
