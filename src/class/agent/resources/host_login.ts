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

/** From the question for the files of a server that somebody is logged in to. */
const FILES_LIMIT_MS = 15_000;
/** While a run waits for its person. A login that nobody uses for longer is one that nobody watches. */
const IDLE_LIMIT_MS = 10 * 60_000;
/** What was on the way may have forgotten a line that was silent for so long, and tells nobody. */
const DOUBTED_AFTER_MS = 60_000;
const ANSWER_LIMIT_MS = 5000;

/** Whoever wants something of a host. */
export type HostCall = Pick<ResourceScope, 'signal' | 'waiting'>;

export type LastingResult = CommandResult & { running?: number };

/** A command whose end the run hasn't heard of. */
interface CommandAtWork {
  login: ServerLogin;
  left?: LeftCommand | undefined;
}

/**
 * A host with one login for all that is asked of it, or more where the server lets each do little at a time. One that has
 * ended is followed by another when something is asked again.
 */
export class HostLogin {
  private readonly logins = new Set<Promise<ServerLogin>>();
  /** They didn't answer, and still have commands at work: nothing new is asked of them. */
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

  /** Whether the saved host is still logged in to in the same way. */
  isFor(access: HostAccess): boolean {
    return isDeepStrictEqual(accessOf(access), this.access) && placeOfHost(access) === this.place;
  }

  run(call: HostCall, command: string, options?: CommandLimits): Promise<CommandResult> {
    const { signal } = call;
    return this.withRoom(call, (login) => login.run(command, { ...options, signal }));
  }

  /** For a command that may take longer than anybody waits. As long as it runs, its number is given to wait for more. */
  begin(call: HostCall, command: string, options: CommandLimits): Promise<LastingResult> {
    const { signal } = call;
    return this.withRoom(call, async (login) => {
      const number = newCommandNumber();
      this.commands.set(number, { login });
      return this.hear(number, login.begin(String(number), command, { ...options, signal }));
    });
  }

  /** Only the signal kills it. */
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

  /** Does something with its files, and with commands beside them. */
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

  /** What still runs is killed first. */
  async close(): Promise<void> {
    this.closing.abort();
    await this.logOut('close');
  }

  /** The same once the commands have ended that may take long. */
  async leave(): Promise<void> {
    await this.logOut('leave');
  }

  private async logOut(way: 'close' | 'leave'): Promise<void> {
    clearTimeout(this.idle);
    const logins = [...this.logins, ...this.doubted];
    for (const left of [this.logins, this.doubted, this.commands]) left.clear();
    await Promise.allSettled(logins.map(async (login) => (await login)[way]()));
  }

  /** Asks the next login where the server has refused to begin. Whatever has begun is never asked for twice. */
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

  /** Not ahead of commands that take long: their outputs and exit codes would be lost. */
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
      // A busy server answers late, too: a long command would be killed there.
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

  /** A person who is asked about the server holds up everybody who waits for the login. */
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
    // The person may have changed a shared login, a proxy or a jump host since the first one.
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
      // Nothing more comes of a connection that has ended during a question.
      waiting(false);
    }
  }
}

/** Without what only people read of a saved host. */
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
