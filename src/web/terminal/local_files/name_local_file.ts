import type { LocalFileEntry } from '../../../types/local_file';
import type { ServiceResult } from '../../../types/service_result';
import { failedResult } from '../../failure';
import type { NameEdit, NameRefusal } from '../../files/file_rows';
import { codeText } from '../../locales/code_text';

type Named = { path: string } | NameRefusal;

/** Makes a file or folder that the list has given a name to, without ever replacing one. */
export async function createLocalFile(parentPath: string, { name, kind }: NameEdit): Promise<Named> {
  const requestId = crypto.randomUUID();
  return answerOf(window.localFile.create({ requestId, parentPath, name, kind }));
}

export async function renameLocalFile({ path }: LocalFileEntry, name: string): Promise<Named> {
  const known = await window.localFile.getMutationContext(path).catch(failedResult);
  if (!known.ok) return refusal(known.code);
  const { version } = known.data;
  return answerOf(window.localFile.rename({ requestId: crypto.randomUUID(), path, version, name }));
}

async function answerOf(call: Promise<ServiceResult<{ path: string }>>): Promise<Named> {
  const answer = await call.catch(failedResult);
  // Without a code nobody answered, and it may have been done.
  return answer.ok ? answer.data : refusal(answer.code ?? 'LOCAL_OPERATION_OUTCOME_UNKNOWN');
}

function refusal(code: unknown): NameRefusal {
  return {
    error: codeText('localWorkspace.files.errors', String(code)),
    isFinal: code === 'LOCAL_OPERATION_OUTCOME_UNKNOWN',
  };
}
