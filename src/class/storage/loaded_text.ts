import { CodedError } from '../../common/errors';
import { TEXT_CHANGED } from '../../types/remote_text';

/** Somebody else has changed a text since it was loaded; saving it unasked would undo that. */
export const changedText = () => new CodedError('服务器上的文件已被修改', TEXT_CHANGED);

/** `loaded` is all that the file may hold if nobody else has written to it. */
export function requireLoaded(current: Buffer, loaded: string[]): void {
  if (!loaded.some((text) => current.equals(Buffer.from(text)))) throw changedText();
}
