import { CodedError } from '../../common/errors';
import { say } from '../../common/say';
import { TEXT_CHANGED, TEXT_GONE } from '../../types/remote_text';
import type { TextEncoding } from '../../types/text_encoding';
import { encodeText } from './encoded_text';

/** Somebody else has changed a text since it was loaded; saving it unasked would undo that. */
export const changedText = () => new CodedError(say('SERVER_FILE_CHANGED'), TEXT_CHANGED);

export const goneText = () => new CodedError(say('SAVED_FILE_GONE'), TEXT_GONE);

/** `loaded` is all that the file may hold if nobody else has written to it. */
export async function requireLoaded(
  current: Buffer,
  loaded: string[],
  encoding?: TextEncoding,
): Promise<void> {
  for (const text of loaded) {
    // What the encoding has no characters for was never saved.
    const bytes = await encodeText(text, encoding).catch(() => undefined);
    if (bytes && current.equals(bytes)) return;
  }
  throw changedText();
}
