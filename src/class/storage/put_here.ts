import type { PutRequest } from '../../native/put_in_place';
import type { FileBeside } from '../../types/file_beside';
import { NO_SILENCE_LIMIT_MS, nativeHelper } from '../process/native_helper';
import { HelperFilesBeside } from './tidy_here';

/**
 * Puts a file in its place on this machine. The work is never killed, since some files must be copied into
 * the one that stands.
 */
export async function putHere(request: PutRequest): Promise<void> {
  using lying = new HelperFilesBeside();
  const onNews = (files: FileBeside[]) => lying.become(files);
  const call = { signal: new AbortController().signal, silenceMs: NO_SILENCE_LIMIT_MS, onNews };
  await nativeHelper.change('putInPlace', request, call);
  lying.become([]);
}
