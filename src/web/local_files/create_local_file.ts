import { codeOf } from '../failure';
import type { NameEdit, NameRefusal } from '../files/file_rows';
import { codeText } from '../locales/code_text';

/** Makes a file or folder with the name that was typed in the list. It never replaces another one. */
export async function createLocalFile(
  parentPath: string,
  { name, kind }: NameEdit,
): Promise<{ path: string } | NameRefusal> {
  const request = { requestId: crypto.randomUUID(), parentPath, name, kind };
  const answer = await window.localFile.create(request);
  if (answer.ok) return answer.data;
  // Without a code there was no answer, and the file may have been made.
  const code = codeOf(answer, 'LOCAL_OPERATION_OUTCOME_UNKNOWN');
  return {
    error: codeText('localWorkspace.files.errors', code),
    isFinal: code === 'LOCAL_OPERATION_OUTCOME_UNKNOWN',
  };
}
