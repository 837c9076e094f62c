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

/** Reads a whole file. Refuses what is no file, and what somebody writes to meanwhile. */
export function readText(folder: PosixFolder, name: string, maxBytes: number): Text {
  using file = folder.open(name);
  const { info } = file;
  if (!info.isFile() || info.size > maxBytes) throw changed();
  const content = readFileSync(file.descriptor);
  // The time of the last change isn't compared: a new name changes it, which network folders tell late.
  if (BigInt(content.length) !== info.size || file.info.mtimeNs !== info.mtimeNs) throw changed();
  return { info, content, digest: sha256(content) };
}
