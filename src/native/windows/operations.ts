/** Written for Windows and never run. */
import type { NativeOperations } from '../operations';
import { windowsAttributes } from './attributes';
import { rename } from './rename';
import { replaceText } from './text_replacement';

export const operations: NativeOperations = { windowsAttributes, rename, replaceText };
