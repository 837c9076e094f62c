import { CodedError } from '../../common/errors';
import { say } from '../../common/say';
import { TEXT_CHANGED, TEXT_GONE } from '../../types/remote_text';

/** Somebody else has changed a text since it was loaded; saving it unasked would undo that. */
export const changedText = () => new CodedError(say('SERVER_FILE_CHANGED'), TEXT_CHANGED);

export const goneText = () => new CodedError(say('SAVED_FILE_GONE'), TEXT_GONE);

/** `loaded` is all that the file may hold if nobody else has written to it. */
export function requireLoaded(current: Buffer, loaded: string[]): void {
  if (!loaded.some((text) => current.equals(Buffer.from(text)))) throw changedText();
}
