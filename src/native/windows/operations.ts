/** Written for Windows and never run. */
import type { NativeOperations } from '../operations';
import { remove, setAttributes, windowsAttributes } from './attributes';
import { displace, move, rename } from './rename';
import { replaceText } from './text_replacement';

export const operations: NativeOperations = {
  windowsAttributes,
  rename,
  move,
  displace,
  setAttributes,
  remove,
  replaceText,
};
