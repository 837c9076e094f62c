import { isDeepStrictEqual } from 'node:util';
import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { untilAborted } from '../../../common/until_aborted';
import type { HostAccess } from '../../../types/saved_host';
import { tellMoved } from '../../place';
import {
  CommandError,
  type CommandLimits,
  type CommandNews,
  type CommandResult,
  type LeftCommand,
  outputOf,
} from '../../server/command';
import type { OnLasting } from '../../server/connection';
import type { OnServer } from '../../server/open_server';
import { ServerLogin } from '../../sftp/server_login';
import { hasNoRoom } from '../../ssh/channel_room';
import { buildSshConnectConfig, placeOfHost } from '../../ssh/prepare';
import { newCommandNumber } from '../records/left_commands';
import type { ResourceScope } from './operations';
import { movedSince } from './saved_connections';

/** How long a server may take to give access to its files after the login. */
const FILES_LIMIT_MS = 15_000;
/**
 * How long an unused login is kept, for instance while a run waits for its person. After a longer time nobody
 * is watching any more.
 */
const IDLE_LIMIT_MS = 10 * 60_000;
/**
 * After so long a silence, a device on the way may have dropped the connection without telling anybody. The
 * server is then asked first whether it still answers.
 */
const DOUBTED_AFTER_MS = 60_000;
const ANSWER_LIMIT_MS = 5000;

/** What a host has to know of the call that wants something of it. */
export type HostCall = Pick<ResourceScope, 'signal' | 'waiting'>;

export type LastingResult = CommandResult & { running?: number };

/** A command whose end hasn't been reported yet. */
interface CommandAtWork {
  login: ServerLogin;
  left?: LeftCommand | undefined;
}

/**
 * A host with one login for all requests, or with more if the server lets each do only a little at a time.
 * When a login has ended, the next request opens a new one.
 */
export class HostLogin {
  private readonly logins = new Set<Promise<ServerLogin>>();
  /** Logins that didn't answer but still have commands at work. They get no new requests. */
  private readonly doubted = new Set<ServerLogin>();
  private readonly commands = new Map<number, CommandAtWork>();
  private readonly closing = new AbortController();
  private readonly place: string;
  private readonly access: HostAccess;
  private readonly listeners = new Set<(begun: boolean) => void>();
  private isAsking = false;
  private calls = 0;
  private usedAt = performance.now();
  private idle: NodeJS.Timeout | undefined;

  constructor(
    access: HostAccess,
    private readonly asRoot = false,
    private readonly onLasting?: OnLasting,
  ) {
    this.access = accessOf(access);
    this.place = placeOfHost(access);
  }

  /** Whether the way to log in to the saved host is still the same. */
  isFor(access: HostAccess): boolean {
    return isDeepStrictEqual(accessOf(access), this.access) && placeOfHost(access) === this.place;
  }

  run(call: HostCall, command: string, options?: CommandLimits): Promise<CommandResult> {
    const { signal } = call;
    return this.withRoom(call, (login) => login.run(command, { ...options, signal }));
  }

  /**
   * Begins a command that may take longer than anybody waits. While it runs, the result has a number by which
   * a later call can wait for more.
   */
  begin(call: HostCall, command: string, options: CommandLimits): Promise<LastingResult> {
    const { signal } = call;
    return this.withRoom(call, async (login) => {
      const number = newCommandNumber();
      this.commands.set(number, { login });
      return this.hear(number, login.begin(String(number), command, { ...options, signal }));
    });
  }

  /** Waits for more of a command. It goes on after the time limit, and only the signal kills it. */
  async waitFor({ signal }: HostCall, number: number, limitMs: number): Promise<LastingResult> {
    const command = this.commands.get(number);
    if (!command) throw new Refusal(say('AGENT_NO_SUCH_COMMAND', { number }));
    const { login, left } = command;
    // The line was cut while nobody waited, and the command goes on.
    const lost = async () => {
      throw Object.assign(new CommandError('COMMAND_UNKNOWN'), left && { left });
    };
    return this.hear(number, login.hasEnded ? lost() : login.waitFor(String(number), limitMs, signal));
  }

  private async hear(number: number, news: Promise<CommandNews>): Promise<LastingResult> {
    let goesOn = false;
    try {
      const { isRunning, left, ...result } = await news;
      goesOn = isRunning;
      const command = this.commands.get(number);
      if (command) command.left = left;
      return { ...result, ...(isRunning && { running: number }) };
    } finally {
      if (!goesOn) this.commands.delete(number);
    }
  }

  /** Does something with the files of the host, and with commands beside them. */
  onServer(call: HostCall): OnServer {
    const { signal } = call;
    return (work) =>
      this.withRoom(call, async (login) => {
        await openFiles(login);
        const working = login.onServer((files, { place }) =>
          work(files.until(signal), {
            place,
            run: async (command, limits) => outputOf(await this.run(call, command, limits)),
            runToEnd: (script) => this.withRoom(call, (other) => other.runToEnd(script, signal)),
          }),
        );
        return untilAborted(signal, working);
      });
  }

  /** Kills whatever still runs, then logs out. */
  async close(): Promise<void> {
    this.closing.abort();
    await this.logOut('close');
  }

  /** Logs out once the long commands have ended. */
  async leave(): Promise<void> {
    await this.logOut('leave');
  }

  private async logOut(way: 'close' | 'leave'): Promise<void> {
    clearTimeout(this.idle);
    const logins = [...this.logins, ...this.doubted];
    for (const left of [this.logins, this.doubted, this.commands]) left.clear();
    await Promise.allSettled(logins.map(async (login) => (await login)[way]()));
  }

  /**
   * Asks the next login if the server has refused to begin the request. What has begun is never asked for
   * twice.
   */
  private async withRoom<T>(call: HostCall, begin: (login: ServerLogin) => Promise<T>): Promise<T> {
    clearTimeout(this.idle);
    this.calls += 1;
    const tried = new Set<Promise<ServerLogin>>();
    try {
      for (;;) {
        const known = [...this.logins].find((login) => !tried.has(login));
        const opening = known ?? this.open();
        tried.add(opening);
        const login = await this.whenOpen(call, opening);
        if (known && (await this.isLost(login))) {
          this.logins.delete(known);
          continue;
        }
        try {
          return await begin(login);
        } catch (error) {
          if (!known || !hasNoRoom(error)) throw error;
        }
      }
    } finally {
      this.calls -= 1;
      this.usedAt = performance.now();
      if (this.calls === 0) this.leaveLater();
    }
  }

  /**
   * Logs out after some time without requests, but not while long commands run: their output and exit codes
   * would be lost.
   */
  private leaveLater(): void {
    const leave = () => (this.commands.size > 0 ? this.leaveLater() : void this.leave());
    this.idle = setTimeout(leave, IDLE_LIMIT_MS).unref();
  }

  private async isLost(login: ServerLogin): Promise<boolean> {
    if (login.hasEnded) return true;
    if (this.calls > 1 || performance.now() - this.usedAt < DOUBTED_AFTER_MS) return false;
    try {
      await login.run(':', { timeoutMs: ANSWER_LIMIT_MS });
      return false;
    } catch (error) {
      if (hasNoRoom(error)) return false;
      // A busy server answers late, too. Closing the login would kill a long command there.
      const isAtWork = [...this.commands.values()].some((command) => command.login === login);
      if (isAtWork) this.doubted.add(login);
      else void login.close();
      return true;
    }
  }

  private open(): Promise<ServerLogin> {
    const login = this.logIn();
    this.logins.add(login);
    login.catch(() => this.logins.delete(login));
    return login;
  }

  /**
   * Waits for a login. If the person is asked about the server meanwhile, every call that waits for the login
   * is told.
   */
  private async whenOpen({ signal, waiting }: HostCall, login: Promise<ServerLogin>): Promise<ServerLogin> {
    const listener = (begun: boolean) => waiting?.(begun);
    this.listeners.add(listener);
    if (this.isAsking) listener(true);
    try {
      return await untilAborted(signal, login);
    } finally {
      this.listeners.delete(listener);
      if (this.isAsking) listener(false);
    }
  }

  private async logIn(): Promise<ServerLogin> {
    const place = placeOfHost(this.access);
    // The person may have changed a shared login, a proxy or a jump host since the first login.
    if (place !== this.place) throw movedSince(tellMoved(this.place, place));
    const waiting = (begun: boolean) => {
      if (begun === this.isAsking) return;
      this.isAsking = begun;
      for (const listener of this.listeners) listener(begun);
    };
    const { signal } = this.closing;
    try {
      const options = await buildSshConnectConfig(this.access, { signal, waiting });
      return await ServerLogin.open(options, signal, this.asRoot, this.onLasting);
    } finally {
      // If the connection has ended during a question, nobody else says that the wait is over.
      waiting(false);
    }
  }
}

/** The fields of a saved host that decide how it is logged in to. */
function accessOf(host: HostAccess): HostAccess {
  const { host: address, port, auType, user, pass, privateKey, passphrase } = host;
  const { credentialId, proxyType, proxyId, jumpId } = host;
  const login = { host: address, port, auType, user, pass, privateKey, passphrase };
  return { ...login, credentialId, proxyType, proxyId, jumpId };
}

async function openFiles(login: ServerLogin): Promise<void> {
  const limit = new AbortController();
  const timer = setTimeout(
    () => limit.abort(new Refusal(say('AGENT_FILES_TIMED_OUT'))),
    FILES_LIMIT_MS,
  ).unref();
  try {
    await untilAborted(
      limit.signal,
      login.onServer(async () => {}),
    );
  } finally {
    clearTimeout(timer);
  }
}
