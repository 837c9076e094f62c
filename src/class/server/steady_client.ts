import { CodedError } from '../../common/errors';
import { say } from '../../common/say';
import { NO_ANSWER } from '../../types/service_result';
import type { ServerClient } from './connection';
import type { Arguments, CallLimits, Method, Result } from './file_thread';
import { type LastingSession, LostLine } from './lasting_session';
import { OPEN_MODE } from './sftp_numbers';

/** Requests that change nothing on the server. Opening a file to read it is another one. */
const READING = [
  ...['stat', 'lstat', 'realpath', 'readlink', 'ext_openssh_statvfs', 'listDirectory'],
  ...['opendir', 'readdir', 'read', 'fstat', 'close'],
];

/**
 * Sends the file requests of a session over the line that it has. When the line is lost, requests that only
 * read are sent again over the next one. A change is never sent twice, since nobody knows whether it was
 * made.
 */
export class SteadyClient {
  /** The line over which each file or directory was opened. No other line knows it. */
  private readonly openedOver = new WeakMap<Buffer, ServerClient>();

  constructor(private readonly session: LastingSession) {}

  get answers(): number {
    return this.session.client?.answers ?? 0;
  }

  async call<M extends Method>(method: M, args: Arguments<M>, limits?: CallLimits): Promise<Result<M>> {
    const { session, openedOver } = this;
    const [request, target] = method === 'ask' ? args : [method, args[0]];
    const opener = Buffer.isBuffer(target) ? openedOver.get(target) : undefined;
    for (;;) {
      // Sent without a wait while the line is good, so that requests leave in their order.
      const client = opener ?? (session.client?.isLost === false ? session.client : await session.awake());
      try {
        const answer = await session.unlessLost(client, client.call(method, args, limits));
        if (method === 'ask' && Buffer.isBuffer(answer)) openedOver.set(answer, client);
        return answer;
      } catch (error) {
        const isOver = client.hasEnded && !session.ended.aborted;
        if (!isOver && !(error instanceof LostLine)) throw error;
        const isReading = isRead(String(request), args);
        const mayFindNext = isOver || client !== session.client;
        if (!isReading || opener || !mayFindNext)
          throw new CodedError(say(isReading ? 'SERVER_SILENT' : 'CHANGE_UNKNOWN'), NO_ANSWER);
      }
    }
  }
}

function isRead(request: string, args: unknown[]): boolean {
  return request === 'open' ? args[2] === OPEN_MODE.READ : READING.includes(request);
}
