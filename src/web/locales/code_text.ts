import { hasText, t } from './index';
import type { TextPath } from './paths';

/** For each table of texts, the text for codes that it doesn't have, such as those of a newer service. */
const GENERAL = {
  'sftpTransfer.errors': 'sftpTransfer.errors.SFTP_TRANSFER_FAILED',
  'localWorkspace.transfer.errors': 'errors.LOCAL_INTERNAL_ERROR',
  'localWorkspace.files.errors': 'errors.LOCAL_INTERNAL_ERROR',
  'localWorkspace.errors': 'errors.LOCAL_INTERNAL_ERROR',
  'aiAgentPanel.localPermission.errors': 'errors.LOCAL_INTERNAL_ERROR',
  'aiAgentPanel.localEnvironment.errors': 'aiAgentPanel.localEnvironment.errors.LOCAL_AGENT_INTERNAL_ERROR',
} as const;

type GeneralTable = keyof typeof GENERAL;

/** Tables with a text for each error code of the services. */
type CodeTable = GeneralTable | 'aiAgentPanel.errors' | 'aiAgentPanel.audit.errors';

/** Texts for codes that mean the same in both kinds of transfers. */
const TRANSFER_TEXTS: Record<string, TextPath> = {
  SFTP_TRANSFER_NOT_FOUND: 'transferTaskPanel.recordGone',
  LOCAL_TRANSFER_NOT_FOUND: 'transferTaskPanel.recordGone',
  SFTP_TRANSFER_BUSY: 'transferTaskPanel.busy',
  LOCAL_TRANSFER_BUSY: 'transferTaskPanel.busy',
  SFTP_TRANSFER_STALE_ATTEMPT: 'transferTaskPanel.startedAnew',
  LOCAL_TRANSFER_STALE_ATTEMPT: 'transferTaskPanel.startedAnew',
  SFTP_TRANSFER_NO_SPACE: 'transferTaskPanel.noSpace',
  LOCAL_TRANSFER_NO_SPACE: 'transferTaskPanel.noSpace',
  SFTP_TRANSFER_NAMES_ALIKE: 'transferTaskPanel.namesAlike',
  LOCAL_TRANSFER_NAMES_ALIKE: 'transferTaskPanel.namesAlike',
  SFTP_TRANSFER_LINK_REFUSED: 'transferTaskPanel.linkRefused',
  LOCAL_TRANSFER_LINK_REFUSED: 'transferTaskPanel.linkRefused',
  SFTP_TRANSFER_FILE_TOO_LARGE: 'transferTaskPanel.fileTooLarge',
  LOCAL_TRANSFER_FILE_TOO_LARGE: 'transferTaskPanel.fileTooLarge',
  SFTP_TRANSFER_TIMEOUT: 'localWorkspace.transfer.errors.LOCAL_OPERATION_TIMEOUT',
  SFTP_TRANSFER_DEVICE_STATE_INVALID: 'errors.LOCAL_DEVICE_STATE_INVALID',
  SFTP_TRANSFER_STATE_INVALID: 'localWorkspace.transfer.errors.LOCAL_STATE_INVALID',
};

/** The text for exactly this code, from the table or from the general ones; undefined if there is none. */
export function findCodeText(table: CodeTable, code = ''): string | undefined {
  const path = [TRANSFER_TEXTS[code] ?? `${table}.${code}`, `errors.${code}`].find(hasText);
  return path && t(path);
}

/** The text for a code, or the table's general text if the code has none. */
export function codeText(table: GeneralTable, code: string | undefined): string {
  return findCodeText(table, code) ?? t(GENERAL[table]);
}
