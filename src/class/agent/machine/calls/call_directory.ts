import { prepareWslDirectory } from '../wsl/directory';
import type { LocalNativeCallContext } from './call_context';
import { type NativeDirectory, type NativeDirectoryRequest, prepareNativeDirectory } from './working_folder';

/** The folder that a call works in, wherever that is. */
export const prepareCallDirectory = (
  context: LocalNativeCallContext,
  request: NativeDirectoryRequest,
): Promise<NativeDirectory> =>
  context.environment.environmentKind === 'wsl'
    ? prepareWslDirectory(context, request)
    : prepareNativeDirectory(context, request);
