import type { Duplex } from 'node:stream';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { SilenceLimit } from '../../common/silence_limit';
import { SshConnection } from './connection';
import type { SshConnectOptions } from './options';

/** The jump host may say nothing for so long, until its way to the target is open. */
const JUMP_LIMIT_MS = 10_000;

/**
 * Opens a byte stream that reaches its target through a jump host. It is the caller's, and its end is also
 * the end of the connection that carries it.
 */
export function createJumpStream(
  jumpHost: SshConnectOptions,
  targetHost: string,
  targetPort: number,
  signal?: AbortSignal,
): Promise<Duplex> {
  return new Promise((resolve, reject) => {
    const cancel = () => settle(new Refusal(say('JUMP_CANCELED')));
    let answers = 0;
    const heard = () => {
      answers += 1;
    };
    const jump = connectTo(
      { ...jumpHost, handshakeLimitMs: 0, heard },
      {
        ready: () =>
          jump.client.forwardOut('127.0.0.1', 0, targetHost, targetPort, (error, channel) => {
            // After a refusal the whole connection has gone already.
            if (!settled) settle(error && failure(error), channel);
          }),
        ended: (error) => settle(error ? failure(error) : new Refusal(say('JUMP_CLOSED'))),
        waiting: (begun) => (begun ? limit.stop() : limit.resume()),
      },
    );
    const fail = () => settle(new Refusal(say('JUMP_TIMEOUT')));
    const limit = new SilenceLimit(JUMP_LIMIT_MS, () => answers, fail);
    signal?.addEventListener('abort', cancel);

    let settled = false;
    const settle = (error: Error | undefined, channel?: Duplex) => {
      if (settled) return;
      settled = true;
      limit.stop();
      signal?.removeEventListener('abort', cancel);
      if (channel) return resolve(endingWith(channel, jump));
      jump.destroy();
      reject(error);
    };
    if (signal?.aborted) cancel();
  });
}

/** A private key that can't be used is the jump host's own too, never that of the host behind it. */
function connectTo(...jumpHost: ConstructorParameters<typeof SshConnection>): SshConnection {
  try {
    return new SshConnection(...jumpHost);
  } catch (error) {
    throw failure(error as Error);
  }
}

/** Names the jump host, or a person would look for the mistake at the host behind it. */
const failure = (error: Error) =>
  new Refusal(say('JUMP_FAILED', { reason: error.message }), { cause: error });

function endingWith(channel: Duplex, jump: SshConnection): Duplex {
  channel.once('close', () => jump.destroy());
  // The library's own waits for an answer, which a jump host that stands still never gives.
  channel.destroy = () => {
    jump.destroy();
    return channel;
  };
  return channel;
}
