import { CodedError } from '../../common/errors';
import { say } from '../../common/say';
import type { MonitorErrorCode } from '../../types/server_monitor';

/** A server can't be watched; the message is fit to show and never holds anything that the server has said. */
export class SshMonitorError extends CodedError<MonitorErrorCode> {}

export const lost = () => new SshMonitorError(say('MONITOR_DISCONNECTED'), 'MONITOR_DISCONNECTED');
export const invalidData = () => new SshMonitorError(say('MONITOR_DATA_INVALID'), 'MONITOR_INVALID_DATA');
