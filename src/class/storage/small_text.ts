import { readFile, stat } from 'node:fs/promises';
import { systemPath } from '../../common/byte_names';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';

/** The text goes to the page in one piece, so it can't be longer. */
const MAX_BYTES = 2 * 1024 * 1024;

export async function readSmallText(path: string): Promise<string> {
  const file = systemPath(path);
  const { size } = await stat(file);
  if (size > MAX_BYTES) throw new Refusal(say('TEXT_FILE_TOO_LARGE'));
  return readFile(file, 'utf8');
}
