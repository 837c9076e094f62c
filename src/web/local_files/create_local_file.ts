import { codeOf } from '../failure';
import type { NameEdit, NameRefusal } from '../files/file_rows';
import { codeText } from '../locales/code_text';

/** Makes a file or folder that the list has given a name to, without ever replacing one. */
export async function createLocalFile(
  parentPath: string,
  { name, kind }: NameEdit,
): Promise<{ path: string } | NameRefusal> {
  const request = { requestId: crypto.randomUUID(), parentPath, name, kind };
  const answer = await window.localFile.create(request);
  if (answer.ok) return answer.data;
  // Without a code nobody answered, and it may have been done.
  const code = codeOf(answer, 'LOCAL_OPERATION_OUTCOME_UNKNOWN');
  return {
    error: codeText('localWorkspace.files.errors', code),
    isFinal: code === 'LOCAL_OPERATION_OUTCOME_UNKNOWN',
  };
}
