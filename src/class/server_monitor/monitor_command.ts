import type { Client, ClientChannel } from 'ssh2';
import type { MonitorErrorCode } from '../../types/server_monitor';
import { untilAborted } from '../local/deadline';
import { SshMonitorError } from './errors';

/** From the request for a command to its end. */
const COMMAND_TIMEOUT_MS = 8000;
/** Of both outputs together; a real server's are some ten kilobytes. */
const MAX_OUTPUT_BYTES = 1024 * 1024;

/** Ends a command that may go on over there all the same. */
type GiveUp = (message: string, code: MonitorErrorCode) => void;

/**
 * Gives what a command prints. The signal ends it with its reason. `onUnsafeStop` hears of every other end
 * after which the command may still be running. `lastGoodCode` is the highest exit code that counts as a success.
 */
export async function executeMonitorCommand(
  client: Client,
  command: string,
  signal: AbortSignal,
  onUnsafeStop: (error: SshMonitorError) => void,
  lastGoodCode = 0,
): Promise<string> {
  signal.throwIfAborted();
  const stop = new AbortController();
  const cancel = () => stop.abort(signal.reason);
  signal.addEventListener('abort', cancel);
  const giveUp: GiveUp = (message, code) => stop.abort(new SshMonitorError(message, code));
  const timer = setTimeout(giveUp, COMMAND_TIMEOUT_MS, '监控采集超时', 'MONITOR_TIMEOUT');
  try {
    return await untilAborted(stop.signal, run(client, command, stop.signal, giveUp, lastGoodCode));
  } catch (error) {
    if (stop.signal.aborted && !signal.aborted) onUnsafeStop(stop.signal.reason);
    throw error;
  } finally {
    clearTimeout(timer);
    signal.removeEventListener('abort', cancel);
  }
}

function run(
  client: Client,
  command: string,
  stopped: AbortSignal,
  giveUp: GiveUp,
  lastGoodCode: number,
): Promise<string> {
  return new Promise((resolve, reject) => {
    const refused = () => new SshMonitorError('无法启动监控命令', 'MONITOR_COMMAND_FAILED');
    const read = (channel: ClientChannel) => {
      const output: Buffer[] = [];
      let size = 0;
      const count = (block: Buffer) => {
        size += block.length;
        if (size > MAX_OUTPUT_BYTES) giveUp('监控数据超过大小限制', 'MONITOR_OUTPUT_LIMIT');
      };
      channel.on('data', (block: Buffer) => {
        if (!stopped.aborted) output.push(block);
        count(block);
      });
      channel.stderr.on('data', count);
      channel.on('error', () => giveUp('监控命令通道异常', 'MONITOR_COMMAND_FAILED'));
      channel.on('close', (code?: number | null) => {
        if (typeof code === 'number' && code <= lastGoodCode)
          resolve(Buffer.concat(output).toString('utf8').trim());
        else reject(new SshMonitorError('监控命令执行失败', 'MONITOR_COMMAND_FAILED'));
      });
      stopped.addEventListener('abort', () => terminateChannel(channel));
      if (stopped.aborted) terminateChannel(channel);
    };
    try {
      client.exec(command, (error, channel) => (error ? reject(refused()) : read(channel)));
    } catch {
      const { message, code } = refused();
      giveUp(message, code);
    }
  });
}

/** Closing the channel alone leaves the command running. */
function terminateChannel(channel: ClientChannel): void {
  channel.signal('KILL');
  channel.destroy();
}
