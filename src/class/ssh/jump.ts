import type { Duplex } from 'node:stream';
import type { ClientChannel } from 'ssh2';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { SilenceLimit } from '../../common/silence_limit';
import { hostAndPort } from '../../rules/typed_address';
import type { ConnectionError } from './client';
import { SshConnection } from './connection';
import { Heartbeat } from './heartbeat';
import { OPENING_LIMIT_MS, placeOf, type SshConnectOptions } from './options';

/** The jump host may say nothing for so long while it opens the way to the target. */
const WAY_LIMIT_MS = 10_000;
/**
 * Milliseconds. A connection that wants to go through an open login shouldn't wait long to hear that its line
 * is dead.
 */
const PATIENCE = { answered: 0, silent: 5000 };

/**
 * Opens a byte stream that reaches its target through a jump host. The stream belongs to the caller. The
 * connection to the jump host ends with the last stream that goes through it.
 */
export function createJumpStream(
  jumpHost: SshConnectOptions,
  targetHost: string,
  targetPort: number,
  signal?: AbortSignal,
): Promise<Duplex> {
  return new Promise((resolve, reject) => {
    const cancel = () => settle(new Refusal(say('JUMP_CANCELED')));
    const { host, port } = jumpHost;
    const late = (cause?: Error) =>
      new Refusal(say('JUMP_TIMEOUT', { jumpHost: hostAndPort(host, port) }), { cause });
    let answers = 0;
    let limit: SilenceLimit | undefined;
    const limitSilence = (limitMs: number) => {
      limit?.stop();
      const fail = () => settle(late());
      limit = new SilenceLimit(limitMs, () => answers, fail, OPENING_LIMIT_MS);
    };
    const heard = () => {
      // The jump host's first word after the login: from now on it opens the way.
      if (login && answers === 0) limitSilence(WAY_LIMIT_MS);
      if (login) answers += 1;
      login?.hear();
    };
    let login: JumpLogin | undefined;
    let giveUp = () => jump.destroy();
    const openWay = (through: JumpLogin) => {
      giveUp = through.openWay(targetHost, targetPort, (error, way) => {
        if (settled) way?.destroy();
        else if (!(error instanceof DeadLine)) settle(error && failure(jumpHost, error), way);
        else settle(undefined, createJumpStream(jumpHost, targetHost, targetPort, signal));
      });
    };
    const jump = connectTo(
      // No limit for unanswered signs of life: each connection that goes through the jump host watches the
      // line in its own way.
      {
        ...jumpHost,
        keepaliveCountMax: Number.POSITIVE_INFINITY,
        heard,
        isSilent: () => login?.isDropped ?? false,
      },
      {
        ready: () => {
          login = new JumpLogin(jump, placeOf(jumpHost));
          limitSilence(OPENING_LIMIT_MS);
          openWay(login);
        },
        ended: (error) => {
          if (!error) settle(new Refusal(say('JUMP_CLOSED')));
          else settle(error.level === 'client-timeout' ? late(error) : failure(jumpHost, error));
        },
      },
      (other) => {
        jump.destroy();
        jumpHost.answered?.();
        limitSilence(WAY_LIMIT_MS);
        openWay(other);
      },
    );
    signal?.addEventListener('abort', cancel);

    let settled = false;
    const settle = (error: Error | undefined, way?: Duplex | Promise<Duplex>) => {
      if (settled) return;
      settled = true;
      limit?.stop();
      signal?.removeEventListener('abort', cancel);
      if (way) return resolve(way);
      giveUp();
      reject(error);
    };
    if (signal?.aborted) cancel();
  });
}

/**
 * Fails in the jump host's name: a private key that can't be used here is the jump host's, never that of the
 * host behind it.
 */
function connectTo(...jumpHost: ConstructorParameters<typeof JumpConnection>): JumpConnection {
  try {
    return new JumpConnection(...jumpHost);
  } catch (error) {
    throw failure(jumpHost[0], error as Error);
  }
}

/** Tells whether nobody has answered at the jump host's own address. */
export function isJumpHostUnreached({ cause }: Error): boolean {
  const { level = '' } = (cause ?? {}) as ConnectionError;
  return ['client-dns', 'client-socket', 'client-timeout'].includes(level);
}

/** The message names the jump host, or a person would look for the mistake at the host behind it. */
const failure = ({ host, port }: SshConnectOptions, error: Error) =>
  new Refusal(say('JUMP_FAILED', { jumpHost: hostAndPort(host, port), reason: error.message }), {
    cause: error,
  });

class JumpConnection extends SshConnection {
  constructor(
    options: SshConnectOptions,
    events: ConstructorParameters<typeof SshConnection>[1],
    /**
     * Called in place of `ready` when an open login at the jump host can be used, so that nobody has to log
     * in again.
     */
    private readonly join: (login: JumpLogin) => void,
  ) {
    super(options, events);
  }

  protected override async joinSharedLogin(): Promise<boolean> {
    const login = findJumpLogin(this.options);
    if (login) this.join(login);
    return login !== undefined;
  }
}

/** The code by which a server says that it is set up not to open such a way. */
const PROHIBITED = 1;

/** Why there is no way to the target, without the library's own words. */
function refusalOf(error: Error & { reason?: unknown }, target: string): Error {
  if (error.reason === PROHIBITED) return new Error(say('JUMP_FORBIDS'));
  const reason = error.message.replace('(SSH) Channel open failure: ', '');
  return new Error(say('JUMP_CANT_REACH', { target, reason }));
}

/** The jump host's line proved dead while a way over it was being opened. */
class DeadLine extends Error {}

/** Logins at jump hosts that a person has answered questions for, oldest first. */
const answeredLogins = new Set<JumpLogin>();

/** The newest such login at this jump host whose line carries something. */
export const findJumpLogin = (jumpHost: SshConnectOptions): JumpLogin | undefined =>
  [...answeredLogins].findLast(({ place, isUsable }) => isUsable && place === placeOf(jumpHost));

/** A login at a jump host, which ends with the last way that leads through it. */
class JumpLogin {
  private readonly heartbeat: Heartbeat;
  private users = 0;
  private readonly asked = new Set<(error: Error) => void>();
  /** Nobody waits for the line any more: what has not left yet must not arrive. */
  isDropped = false;

  constructor(
    private readonly jump: JumpConnection,
    readonly place: string,
  ) {
    this.heartbeat = new Heartbeat(
      jump.client,
      0,
      () => {
        for (const giveUp of this.asked) giveUp(new DeadLine());
      },
      PATIENCE,
    );
    if (jump.hasAnswered) answeredLogins.add(this);
    jump.ended.addEventListener('abort', () => {
      this.heartbeat.stop();
      answeredLogins.delete(this);
    });
  }

  get isUsable(): boolean {
    return !this.heartbeat.isSilent;
  }

  hear(): void {
    this.heartbeat.hear();
  }

  /**
   * Opens a way to a host behind the jump host. The function that it returns gives the way up, and leaves the
   * login to the others that go through it.
   */
  openWay(host: string, port: number, onAnswer: (error?: Error, way?: Duplex) => void): () => void {
    const { jump, asked } = this;
    this.users += 1;
    let isNeeded = true;
    const leave = () => {
      if (isNeeded) this.users -= 1;
      isNeeded = false;
      if (this.users === 0) jump.destroy();
    };
    const fail = (error: Error) => {
      asked.delete(fail);
      onAnswer(error);
      leave();
    };
    asked.add(fail);
    // The first way is opened right behind the login, when the server may take its time.
    if (this.users > 1) this.heartbeat.expect();
    try {
      jump.client.forwardOut('127.0.0.1', 0, host, port, (error, channel) => {
        const way = channel && this.endingWith(channel, leave);
        if (!asked.delete(fail)) way?.destroy();
        else if (error) fail(refusalOf(error, hostAndPort(host, port)));
        else onAnswer(undefined, way);
      });
    } catch (error) {
      fail(error as Error);
    }
    return () => {
      asked.delete(fail);
      leave();
    };
  }

  private endingWith(way: ClientChannel, leave: () => void): Duplex {
    const close = way.destroy.bind(way);
    way.once('close', leave);
    way.destroy = () => {
      leave();
      // `close` waits for an answer, which a jump host that stands still never gives. So the last way isn't
      // closed: it ends with the connection.
      if (this.users > 0) close();
      return way;
    };
    const resetAndDestroy = () => {
      // Other ways may lead through this jump host, whose servers still answer.
      this.isDropped = this.users === 1;
      way.destroy();
    };
    return Object.assign(way, { resetAndDestroy });
  }
}
