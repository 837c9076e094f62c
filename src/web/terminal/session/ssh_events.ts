import { SSH_AUTH_FAILED_LEVEL, type SshEvent, type SshStatusEvent } from '../../../types/ssh_event';
import { createEventHub } from './event_hub';

/** What happens in the terminal sessions on servers, all of them together. */
export const sshEventHub = createEventHub<SshEvent>(installSshEventSubscriptions);
export const monitoringEventHub = createEventHub<SshStatusEvent>(installSshEventSubscriptions);

let installed = false;

/** Connects both hubs to their channels, once for the life of the page. */
export function installSshEventSubscriptions(): void {
  if (installed) return;
  installed = true;
  window.ssh_callbacks.on(sshEventHub.emit);
  window.monitoring_callbacks.on(monitoringEventHub.emit);
}

export const subscribeSsh = sshEventHub.subscribe;
export const subscribeMonitoring = monitoringEventHub.subscribe;

/** The server refused the login, rather than anything else having gone wrong. */
export function isAuthFailurePayload(payload: SshEvent): boolean {
  return payload.type === 'status' && payload.level === SSH_AUTH_FAILED_LEVEL;
}
