import { CodedError } from '../../common/errors';
import type { MonitorErrorCode } from '../../types/server_monitor';

/** A server can't be watched; the message is fit to show and never holds anything that the server has said. */
export class SshMonitorError extends CodedError<MonitorErrorCode> {}

export const lost = () => new SshMonitorError('监控连接已断开', 'MONITOR_DISCONNECTED');
export const invalidData = () => new SshMonitorError('服务器监控数据格式无效', 'MONITOR_INVALID_DATA');
