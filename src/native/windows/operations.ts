/** Written for Windows and never run. */
import type { NativeOperations } from '../operations';
import { windowsAttributes } from './attributes';
import { rename } from './rename';

export const operations: NativeOperations = { windowsAttributes, rename };
