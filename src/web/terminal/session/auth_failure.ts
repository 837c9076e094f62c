import { SSH_AUTH_FAILED_LEVEL, type SshEvent } from '../../../types/ssh_event';

/** True when a session ended because the server refused the login, and not for another reason. */
export function isAuthFailurePayload(payload: SshEvent): boolean {
  return payload.type === 'status' && payload.level === SSH_AUTH_FAILED_LEVEL;
}
