import { hasText, t } from './index';

/** The text of a table for a code that it lacks, such as one of a newer service. */
const GENERAL = {
  'sftpTransfer.errors': 'sftpTransfer.errors.SFTP_TRANSFER_FAILED',
  'localWorkspace.transfer.errors': 'localWorkspace.transfer.errors.LOCAL_INTERNAL_ERROR',
  'localWorkspace.files.errors': 'localWorkspace.files.errors.LOCAL_INTERNAL_ERROR',
  'localWorkspace.errors': 'localWorkspace.errors.LOCAL_INTERNAL_ERROR',
  'aiAgentPanel.localPermission.errors': 'aiAgentPanel.localPermission.errors.LOCAL_AGENT_INTERNAL_ERROR',
  'aiAgentPanel.localEnvironment.errors': 'aiAgentPanel.localEnvironment.errors.LOCAL_AGENT_INTERNAL_ERROR',
} as const;

type GeneralTable = keyof typeof GENERAL;

/** Where the texts for the stable codes of the services stand. */
type CodeTable = GeneralTable | 'aiAgentPanel.errors' | 'aiAgentPanel.audit.errors';

/** The text that a table has for exactly this code. */
export function findCodeText(table: CodeTable, code: string | undefined): string | undefined {
  const path = `${table}.${code}`;
  return hasText(path) ? t(path) : undefined;
}

/** What the person reads for a code: its own text, or the general one of the table. */
export function codeText(table: GeneralTable, code: string | undefined): string {
  return findCodeText(table, code) ?? t(GENERAL[table]);
}
