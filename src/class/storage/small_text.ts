import { readFile, stat } from 'node:fs/promises';
import { Refusal } from '../../common/errors';

/** It travels to the page in one piece. */
const MAX_BYTES = 2 * 1024 * 1024;

export async function readSmallText(path: string): Promise<string> {
  const { size } = await stat(path);
  if (size > MAX_BYTES) throw new Refusal('文件大小超过 2MB 限制');
  return readFile(path, 'utf8');
}
