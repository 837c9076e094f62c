import { basename, dirname, join } from 'node:path';
import { LocalError } from '../../local/local_error';
import type { FileBeside } from '../../types/file_beside';
import type { LocalPlatform } from '../../types/local_profile';
import type { LocalTextInstallReceipt, LocalTextReplaceRequest } from '../../types/local_text_replacement';
import { nativeHelper } from '../process/native_helper';
import { HelperFilesBeside } from '../storage/tidy_here';
import { requireOwnPlatform, type SystemCodes, throughDescriptor, withSystemCodes } from './native_calls';

const CODES: SystemCodes = {
  EACCES: 'LOCAL_FILE_PERMISSION_DENIED',
  EPERM: 'LOCAL_FILE_PERMISSION_DENIED',
  EROFS: 'LOCAL_FILE_READ_ONLY',
  ENOENT: 'LOCAL_FILE_CHANGED',
  EEXIST: 'LOCAL_FILE_EXISTS',
  ESHARE: 'LOCAL_REQUEST_CONFLICT',
  ENOSPC: 'LOCAL_FILE_NO_SPACE',
  EDQUOT: 'LOCAL_FILE_NO_SPACE',
};

/**
 * Puts a finished file in the place of a text file, or gives it a new name. After any error except
 * `LOCAL_OPERATION_OUTCOME_UNKNOWN` the target is as it was, and the caller has to remove the temporary file.
 * After that one, the temporary name may hold the old text. Gives receipts if the request has a stage.
 */
export async function replaceLocalTextFile(
  request: LocalTextReplaceRequest,
  platform: LocalPlatform,
  signal: AbortSignal,
): Promise<LocalTextInstallReceipt | null> {
  requireOwnPlatform(platform);
  if (dirname(request.temporary) !== dirname(request.target)) throw new LocalError('LOCAL_FILE_CHANGED');
  const descriptor = request.agentStage ? undefined : request.parentDescriptor;
  const input = {
    ...request,
    target: throughDescriptor(request.target, descriptor),
    temporary: throughDescriptor(request.temporary, descriptor),
  };
  using lying = new HelperFilesBeside();
  const onNews = (files: FileBeside[]) => lying.become(files.map((file) => inFolder(request.target, file)));
  // The replacement is asked to stop, and isn't killed, since that could leave one of the two files under the
  // wrong name.
  const call = { signal, onCancel: 'ask', onNews } as const;
  const receipt = await withSystemCodes(CODES, nativeHelper.change('replaceText', input, call));
  lying.become([]);
  return receipt;
}

/**
 * The helper names the files by a path through an open descriptor, which leads nowhere after a restart. So
 * the note gets their ordinary paths.
 */
function inFolder(target: string, file: FileBeside): FileBeside {
  const path = join(dirname(target), basename(file.path));
  return file.kind === 'content' ? { ...file, path, into: target } : { ...file, path };
}
