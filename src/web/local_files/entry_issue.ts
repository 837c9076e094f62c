import { t } from '../locales';
import { codeText } from '../locales/code_text';

/** Why something about one file is not known. The usual texts for these codes speak of a whole folder. */
export function entryIssue(code: string): string {
  if (code === 'LOCAL_INTERNAL_ERROR') return t('localWorkspace.files.metadataFailed');
  if (code === 'LOCAL_RESOURCE_LIMIT') return t('localWorkspace.files.metadataLimited');
  return codeText('localWorkspace.files.errors', code);
}
