/** Linux and macOS; only Linux has been run. */
import type { NativeOperations } from '../operations';
import { rename } from './rename';

export const operations: NativeOperations = {
  windowsAttributes: (paths) => paths.map(() => 'ENOTSUP'),
  rename,
};
