import { SSH_AUTH_FAILED_LEVEL, type SshEvent } from '../../../types/ssh_event';

/** The server refused the login, rather than anything else having gone wrong. */
export function isAuthFailurePayload(payload: SshEvent): boolean {
  return payload.type === 'status' && payload.level === SSH_AUTH_FAILED_LEVEL;
}
