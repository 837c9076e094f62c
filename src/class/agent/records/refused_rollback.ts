import { say } from '../../../common/say';
import { localAgentContextErrorCode } from '../policy/local_errors';

type Reason = 'AGENT_FILE_CHANGED_SINCE' | 'AGENT_OLD_TEXT_GONE';

/** The reasons for the exit codes of the script on servers, and for the codes of this machine. */
const REASONS: Record<string, Reason> = {
  75: 'AGENT_FILE_CHANGED_SINCE',
  65: 'AGENT_OLD_TEXT_GONE',
  74: 'AGENT_OLD_TEXT_GONE',
  LOCAL_AGENT_FILE_CONFLICT: 'AGENT_FILE_CHANGED_SINCE',
  LOCAL_AGENT_DIRECTORY_INVALID: 'AGENT_OLD_TEXT_GONE',
};

/** The reason that an exit code of the script stands for; undefined for other codes. */
export const reasonOfExit = (exitCode: unknown): Reason | undefined => REASONS[String(exitCode)];

/**
 * Tells the person why an old text was not put back. Other codes of this machine stay codes, as the page has
 * the texts for them.
 */
export function tellRefusedRollback(path: string, error: string): string {
  const known = Object.values(REASONS).find((reason) => reason === error) ?? REASONS[error];
  if (known) return say(known, { path });
  if (localAgentContextErrorCode(error) === error) return error;
  const [reason = ''] = error.split('\n');
  return say('AGENT_NOT_TAKEN_BACK', { path, reason });
}
