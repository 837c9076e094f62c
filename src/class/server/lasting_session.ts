import { setMaxListeners } from 'node:events';
import { CodedError, Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { untilAborted } from '../../common/until_aborted';
import { NO_ANSWER } from '../../types/service_result';
import { type SshStatus, sshStatus } from '../../types/ssh_event';
import { NextLine, PATIENCE_MS } from '../next_line';
import { type SessionEnd, SessionWork, type StopWork } from '../session_work';
import { type ConnectionError, isRefusedLogin } from '../ssh/client';
import { type Connection, logInBy } from '../ssh/connection';
import { doubtLines, hurryLines } from '../ssh/heartbeat';
import { OPENING_LIMIT_MS, placeOf, type SshConnectOptions } from '../ssh/options';
import { prepareAgain } from '../ssh/prepare';
import { ServerSession } from '../ssh/session';
import { findSharedLogin } from '../ssh/shared_login';
import { type ServerClient, WorkConnection } from './connection';

/** Where a login takes longer, as on a server whose disk hangs, the page says that there is no answer. */
const TOLD_SILENT_MS = 10_000;
/** A line that has rested, as in a tunnel, goes on with what is being moved over it; for longer that isn't held up. */
const REVIVAL_MS = 20_000;

/** Nobody answers any more what was asked over a line. */
export class LostLine extends Error {}

/**
 * A session that outlives its line. Once that carries nothing any more, as after waking in another network, it logs in a
 * second time, unless that would ask the person something. All that is new then goes over the new line, and the old one
 * ends when nobody holds it.
 */
export abstract class LastingSession extends ServerSession<ServerClient> {
  private options: SshConnectOptions | undefined;
  private readonly nextLine = new NextLine({
    isLineMissing: () => this.client?.isLost === true && !this.ended.aborted,
    logIn: () => this.logInAgain(),
    mayTryAgain: (failure) => {
      this.noteRefusal(failure);
      this.tellSilence(true);
      // Where no login is left to try, the old line may still come back, until it has ended.
      return this.mayLogIn() || !this.lineEnded?.aborted;
    },
  });
  private readonly work = new SessionWork(() => void this.close('closed'));
  private closing: Promise<void> | undefined;
  private attempt: AbortController | undefined;
  private isRefused = false;
  private isToldSilent = false;
  /** What the session is for has been open, over whatever line. */
  protected isReached = false;
  /** Aborted when nobody is to wait any longer for what was asked. */
  private patience = newPatience();
  private readonly holders = new Map<ServerClient, number>();
  /** They were replaced, and somebody holds them. */
  private readonly oldLines = new Set<Connection<ServerClient>>();

  /** Opens on a line what the session is for. Fails where that can't be. */
  protected abstract enter(client: ServerClient): Promise<void>;

  /** It is the session's from now on. */
  protected abstract goOver(client: ServerClient): void;

  constructor(id: string, channel: 'sftp' | 'monitoring') {
    super(id, channel, WorkConnection);
    // Every command and transfer waits for the session's end.
    setMaxListeners(0, this.ended);
    this.ended.addEventListener('abort', () => {
      if (!this.closing) void this.work.stop('lost');
    });
  }

  get isClosing(): boolean {
    return this.closing !== undefined;
  }

  override begin(options: SshConnectOptions): void {
    this.options = options;
    super.begin(options);
  }

  /** Belongs before something is asked: after a lost line it waits for the next one. */
  async awake(): Promise<ServerClient> {
    if (this.client?.isLost) await this.findLine();
    const { client } = this;
    if (!client) throw new Refusal(say('NOT_CONNECTED'));
    if (client.isLost) throw new CodedError(say('SERVER_SILENT'), NO_ANSWER);
    return client;
  }

  /** For what goes on by itself: waits for the next line as long as the session stands. */
  async untilReached(): Promise<void> {
    while (this.client?.isLost && !this.ended.aborted) await this.nextLine.find().catch(() => {});
    this.ended.throwIfAborted();
  }

  /** Fails with a `LostLine` as soon as it makes no sense any more to wait for what was asked. */
  async unlessLost<T>(client: ServerClient, asked: Promise<T>): Promise<T> {
    if (client === this.client) return untilAborted(this.patience.signal, asked);
    asked.catch(() => {});
    throw new LostLine();
  }

  /** For work that stays on its line, however long that is silent. */
  holdLine(): { client: ServerClient; ended: AbortSignal; letGo: () => void } {
    const { client, lineEnded: ended, holders } = this;
    if (!client || !ended) throw new Refusal(say('NOT_CONNECTED'));
    holders.set(client, (holders.get(client) ?? 0) + 1);
    const letGo = () => {
      const others = (holders.get(client) ?? 1) - 1;
      if (others > 0) return void holders.set(client, others);
      holders.delete(client);
      for (const line of this.oldLines) if (line.client === client) this.end(line);
    };
    return { client, ended, letGo };
  }

  /** For work that goes on without the page. Gives back the way to say that it is done. */
  startWork(stop?: StopWork): () => void {
    return this.work.start(stop);
  }

  /** The page that opened the session has gone: closes it, or lets its work come to an end first. */
  abandon(): void {
    this.work.abandon();
  }

  /** Ends the work first, and tells the page nothing. Closing several times is closing once. */
  close(why: SessionEnd): Promise<void> {
    this.closing ??= this.work.stop(why).then(() => this.disconnect());
    return this.closing;
  }

  protected override finish(status: SshStatus, message: string, level?: string): void {
    if (this.closing) this.disconnect();
    else super.finish(status, message, level);
  }

  protected override opened(): void {
    this.isReached = true;
    super.opened();
  }

  protected watchLine(client: ServerClient): void {
    client.onSilence = (isSilent) => {
      if (client !== this.client) return;
      if (!isSilent) {
        this.attempt?.abort();
        return this.tellSilence(false);
      }
      void this.findLine();
      setTimeout(
        () => client === this.client && client.isLost && this.tellSilence(true),
        TOLD_SILENT_MS,
      ).unref();
    };
  }

  protected override cutConnection(): void {
    this.attempt?.abort();
    for (const line of this.oldLines) line.destroy();
    super.cutConnection();
  }

  /** A line may end while another one is being looked for. */
  protected override lose(error: ConnectionError | null): void {
    const { client, nextLine } = this;
    const loseIt = () => client === this.client && super.lose(error);
    if (nextLine.running) void nextLine.running.then(loseIt, loseIt);
    else loseIt();
  }

  private async findLine(): Promise<void> {
    const { nextLine } = this;
    if (!nextLine.running) doubtLines();
    // Whoever waits looks what has come of it.
    await nextLine.findSoon(this.isReached ? PATIENCE_MS : OPENING_LIMIT_MS).catch(() => {});
    if (!this.client?.isLost) return;
    this.answerNobody();
    this.tellSilence(true);
  }

  /** A login that a person has answered for may be followed by one over their next terminal. */
  private mayLogIn(): boolean {
    const { options, isRefused, needsPerson } = this;
    if (!options || isRefused) return false;
    return !needsPerson || (findSharedLogin(placeOf(options))?.isUsable ?? false);
  }

  private async logInAgain(): Promise<void> {
    const { options } = this;
    if (!options || !this.mayLogIn()) return;
    const attempt = new AbortController();
    this.attempt = attempt;
    const { signal } = attempt;
    let limit: NodeJS.Timeout | undefined;
    try {
      const line = await logInBy(WorkConnection, await prepareAgain(options, signal), signal);
      // It can fall silent, too. So does a server that only takes its time.
      line.client.onSilence = (isSilent) => {
        clearTimeout(limit);
        if (isSilent) limit = setTimeout(() => attempt.abort(), PATIENCE_MS).unref();
      };
      await untilAborted(line.ended, this.enter(line.client));
      this.attempt = undefined;
      this.follow(line);
    } catch (error) {
      attempt.abort();
      throw error;
    } finally {
      clearTimeout(limit);
    }
  }

  private follow(line: Connection<ServerClient>): void {
    const old = this.replaceConnection(line);
    // Before anything is asked over the new one.
    this.answerNobody();
    this.watchLine(line.client);
    this.goOver(line.client);
    this.tellSilence(false);
    if (this.options) hurryLines(placeOf(this.options));
    if (!old) return;
    if (this.holders.has(old.client) && !old.client.hasMoved) {
      this.oldLines.add(old);
      setTimeout(() => old.client.isLost && this.end(old), REVIVAL_MS).unref();
    } else this.end(old);
  }

  private end(line: Connection<ServerClient>): void {
    this.oldLines.delete(line);
    line.destroy();
  }

  /** What is asked from now on may be answered. */
  private answerNobody(): void {
    const { patience } = this;
    this.patience = newPatience();
    patience.abort(new LostLine());
  }

  /** A server shuts out whoever tries a refused login again and again. */
  private noteRefusal(failure: unknown): void {
    const cause = failure instanceof Error ? failure.cause : null;
    this.isRefused ||= isRefusedLogin((cause ?? null) as ConnectionError | null);
  }

  private tellSilence(isSilent: boolean): void {
    if (isSilent === this.isToldSilent) return;
    this.isToldSilent = isSilent;
    if (isSilent) this.sendStatus(sshStatus.SILENT, 'No answer');
    else this.opened();
  }
}

/** As many wait as there are requests under way. */
function newPatience(): AbortController {
  const patience = new AbortController();
  setMaxListeners(0, patience.signal);
  return patience;
}
