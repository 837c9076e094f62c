import { say } from '../../../common/say';
import { localAgentContextErrorCode } from '../policy/local_errors';

type Reason = 'AGENT_FILE_CHANGED_SINCE' | 'AGENT_OLD_TEXT_GONE';

/** By the exit codes of the script on servers, and by the codes of this machine. */
const REASONS: Record<string, Reason> = {
  75: 'AGENT_FILE_CHANGED_SINCE',
  65: 'AGENT_OLD_TEXT_GONE',
  74: 'AGENT_OLD_TEXT_GONE',
  LOCAL_AGENT_FILE_CONFLICT: 'AGENT_FILE_CHANGED_SINCE',
  LOCAL_AGENT_DIRECTORY_INVALID: 'AGENT_OLD_TEXT_GONE',
};

/** What is written down of an exit code that says why; undefined for others. */
export const reasonOfExit = (exitCode: unknown): Reason | undefined => REASONS[String(exitCode)];

/** Why an old text was not put back, for a person. Of other codes of this machine the page has the words. */
export function tellRefusedRollback(path: string, error: string): string {
  const known = Object.values(REASONS).find((reason) => reason === error) ?? REASONS[error];
  if (known) return say(known, { path });
  if (localAgentContextErrorCode(error) === error) return error;
  const [reason = ''] = error.split('\n');
  return say('AGENT_NOT_TAKEN_BACK', { path, reason });
}
