import { CodedError } from '../../common/errors';
import { say } from '../../common/say';
import { TEXT_CHANGED, TEXT_GONE } from '../../types/remote_text';
import type { TextEncoding } from '../../types/text_encoding';
import { encodeText } from './encoded_text';

/** Somebody else has changed a text since it was loaded; saving it unasked would undo that. */
export const changedText = () => new CodedError(say('SERVER_FILE_CHANGED'), TEXT_CHANGED);

export const goneText = () => new CodedError(say('SAVED_FILE_GONE'), TEXT_GONE);

/** Fails unless the file holds one of the `loaded` texts, since somebody else has written to it then. */
export async function requireLoaded(
  current: Buffer,
  loaded: string[],
  encoding?: TextEncoding,
): Promise<void> {
  for (const text of loaded) {
    // A text with characters that the encoding doesn't have was never saved.
    const bytes = await encodeText(text, encoding).catch(() => undefined);
    if (bytes && current.equals(bytes)) return;
  }
  throw changedText();
}
