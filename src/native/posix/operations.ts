/** Linux and macOS; only Linux has been run. */
import type { NativeOperations } from '../operations';
import { rename } from './rename';
import { replaceText } from './text_replacement';

export const operations: NativeOperations = {
  windowsAttributes: (paths) => paths.map(() => 'ENOTSUP'),
  rename,
  replaceText,
};
