import { sha256 } from '../../../../common/digest';
import { LocalError } from '../../../../local/local_error';
import { decodeWhole } from '../../resources/file_text';
import { applyTextPatch, normalizePatchOperations } from '../../resources/text_patch';
import type { Fields } from '../calls/request';
import { changed } from './bound_node';

/**
 * Turns a change of a few places into one of the whole text, which is what is shown, approved and written.
 */
export async function patchWhole(bytes: Buffer, { operations: asked, ...given }: Fields): Promise<Fields> {
  const operations = normalizePatchOperations(asked);
  const expectedSha256 = sha256(bytes);
  if (given.expectedSha256 !== undefined && given.expectedSha256 !== expectedSha256) throw changed();
  const words = operations.map(({ find }) => find);
  const old = await decodeWhole(bytes, words);
  if (!old) throw new LocalError('LOCAL_TEXT_ENCODING_UNSUPPORTED');
  // A refusal is stored, but text from files of this machine never is. So the message names an argument, not
  // its text.
  const { content } = applyTextPatch(old.text, operations, (_, at) => `operations[${at}].find`);
  return { ...given, content, expectedSha256 };
}
