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
import { HostKeyError } from '../trust/host_keys';
import { type ServerClient, WorkConnection } from './connection';

/**
 * Where the next login takes longer than this, as on a server whose disk hangs, the page says that there is
 * no answer.
 */
const TOLD_SILENT_MS = 10_000;
/**
 * A replaced line that still moves files gets so long to come back, as in a tunnel. Then it is ended, so that
 * the files go on over another one.
 */
const REVIVAL_MS = 20_000;

/** The line over which something was asked is lost, so that no answer will come. */
export class LostLine extends Error {}

/**
 * A session that outlives its line. Once the line carries nothing any more, as after waking in another
 * network, the session logs in a second time, unless that would ask the person something. While something is being
 * moved, it also does so where the line has ended. All new requests then go over the new line, and the old one ends when
 * nobody holds it.
 */
export abstract class LastingSession extends ServerSession<ServerClient> {
  private options: SshConnectOptions | undefined;
  private readonly nextLine = new NextLine({
    isLineMissing: () => this.client?.isLost === true && !this.ended.aborted,
    logIn: () => this.logInAgain(),
    mayTryAgain: (failure) => {
      const cause = failure instanceof Error ? failure.cause : null;
      if (cause instanceof HostKeyError) {
        // Another server answers by now. The page tells so, and the person decides.
        super.lose(cause);
        return false;
      }
      // A refused login isn't tried again: a server shuts out clients that repeat it.
      this.isRefused ||= isRefusedLogin((cause ?? null) as ConnectionError | null);
      this.tellSilence(true);
      // Where no login is left to try, the old line may still come back, until it has ended.
      return this.mayLogIn() || !this.lineEnded?.aborted;
    },
  });
  private readonly work = new SessionWork(() => void this.close('closed'));
  /** The ends of all work that goes on over the next line. */
  private readonly moving = new Set<() => void>();
  private closing: Promise<void> | undefined;
  private attempt: AbortController | undefined;
  private isRefused = false;
  private isToldSilent = false;
  /** The files or readings that the session is for have been open, over whichever line. */
  protected isReached = false;
  /** Aborted when the requests that are under way are given up. */
  private patience = newPatience();
  private readonly holders = new Map<ServerClient, number>();
  /** Lines that were replaced while somebody held them. */
  private readonly oldLines = new Set<Connection<ServerClient>>();

  /** Opens on a new line what the session is for. Fails where that isn't possible. */
  protected abstract enter(client: ServerClient): Promise<void>;

  /** Makes the session use this line from now on. */
  protected abstract goOver(client: ServerClient): void;

  constructor(id: string, channel: 'sftp' | 'monitoring') {
    super(id, channel, WorkConnection);
    // No limit for listeners, since every command and transfer waits for the session's end.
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

  /** Gives the line for a new request. After a lost line it waits for the next one. */
  async awake(): Promise<ServerClient> {
    const isOver = () => this.ended.aborted;
    if (this.client?.isLost && !isOver()) await this.findLine();
    const { client } = this;
    if (!client) throw new Refusal(say('NOT_CONNECTED'));
    // Over the line of a session that has ended, the request itself fails with the reason.
    if (client.isLost && !isOver()) throw new CodedError(say('SERVER_SILENT'), NO_ANSWER);
    return client;
  }

  /** Waits for the next line as long as the session stands. For work that goes on by itself. */
  async untilReached(): Promise<void> {
    while (this.client?.isLost && !this.ended.aborted) await this.nextLine.find().catch(() => {});
    this.ended.throwIfAborted();
  }

  /**
   * Waits for the answer to a request. Fails with a `LostLine` as soon as waiting makes no sense any more.
   */
  async unlessLost<T>(client: ServerClient, asked: Promise<T>): Promise<T> {
    if (client === this.client) return untilAborted(this.patience.signal, asked);
    asked.catch(() => {});
    throw new LostLine();
  }

  /** Keeps the present line for work that can't go on over another one, however long the line is silent. */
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

  /** Registers work that goes on without the page. Gives back the function that says that it is done. */
  startWork(stop?: StopWork): () => void {
    return this.work.start(stop);
  }

  /** Registers work that goes on over the next line, too, so that the session looks for one. */
  startMoving(stop?: StopWork): () => void {
    const done = this.startWork(stop);
    this.moving.add(done);
    return () => {
      this.moving.delete(done);
      done();
    };
  }

  /** The page that opened the session has gone: closes the session, or lets its work come to an end first. */
  abandon(): void {
    this.work.abandon();
  }

  /**
   * Ends the session's work and then the session, and tells the page nothing. Closing several times is
   * closing once.
   */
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

  protected override lose(error: ConnectionError | null): void {
    this.unlessGoesOn(() => super.lose(error));
  }

  /**
   * Called when the line has ended. The session ends only if there is no other line: that may be looked for already, and
   * what is being moved is worth a search.
   */
  protected unlessGoesOn(end: () => void): void {
    const { client, nextLine, moving, isClosing } = this;
    const isMoving = moving.size > 0 && !isClosing;
    const search = nextLine.running ?? (isMoving ? nextLine.find() : undefined);
    const endIt = () => client === this.client && end();
    if (search) void search.then(endIt, endIt);
    else endIt();
  }

  private async findLine(): Promise<void> {
    const { nextLine } = this;
    if (!nextLine.running) doubtLines();
    // A failure isn't passed on: the callers look whether the session has a line.
    await nextLine.findSoon(this.isReached ? PATIENCE_MS : OPENING_LIMIT_MS).catch(() => {});
    if (!this.client?.isLost) return;
    this.answerNobody();
    this.tellSilence(true);
  }

  /**
   * Whether another login needs no person. Where a person has answered for the first one, it can go over the
   * connection of their next terminal.
   */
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
      // The new line can fall silent, too. A server that only takes its time does the same, so it gets some.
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
    // The requests over the old line are given up before anything is asked over the new one.
    this.answerNobody();
    this.watchLine(line.client);
    this.goOver(line.client);
    this.tellSilence(false);
    if (this.options) hurryLines(placeOf(this.options));
    if (!old) return;
    const { hasMoved, hasEnded } = old.client;
    if (this.holders.has(old.client) && !hasMoved && !hasEnded) {
      this.oldLines.add(old);
      setTimeout(() => old.client.isLost && this.end(old), REVIVAL_MS).unref();
    } else this.end(old);
  }

  private end(line: Connection<ServerClient>): void {
    this.oldLines.delete(line);
    line.destroy();
  }

  /** Gives up the requests that are under way. Later ones aren't affected. */
  private answerNobody(): void {
    const { patience } = this;
    this.patience = newPatience();
    patience.abort(new LostLine());
  }

  private tellSilence(isSilent: boolean): void {
    if (isSilent === this.isToldSilent) return;
    this.isToldSilent = isSilent;
    if (isSilent) this.sendStatus(sshStatus.SILENT, 'No answer');
    else this.opened();
  }
}

/** No limit for listeners, since each request under way adds one. */
function newPatience(): AbortController {
  const patience = new AbortController();
  setMaxListeners(0, patience.signal);
  return patience;
}
