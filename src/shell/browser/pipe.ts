import { EventEmitter } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';

/** How long a browser may take to save its profile and end before it is killed. */
const ENDING_MS = 3000;

type Answer = { resolve(result: Record<string, unknown>): void; reject(error: Error): void };

export interface DevToolsEvent {
  method: string;
  params: Record<string, unknown>;
}

interface DevToolsMessage {
  id?: number;
  result?: Record<string, unknown>;
  error?: { message: string };
  method?: string;
  params?: Record<string, unknown>;
  sessionId?: string;
}

/** The browser's debugging pipe: JSON messages, each ended by a NUL byte. */
export class DevToolsPipe extends EventEmitter<{ event: [DevToolsEvent]; closed: [] }> {
  private lastId = 0;
  private readonly answers = new Map<number, Answer>();
  private readonly sessions = new Map<string, DevToolsSession>();
  private rest: Buffer[] = [];
  private closed = false;
  private isOurEnd = false;

  constructor(
    private readonly output: Writable,
    input: Readable,
    private readonly killBrowser: () => void,
  ) {
    super();
    input.on('data', (chunk: Buffer) => this.read(chunk));
    input.on('close', () => this.close());
    // When the browser is gone, the end of `input` reports it, so these errors can be ignored.
    input.on('error', () => {});
    output.on('error', () => {});
  }

  send<T = Record<string, unknown>>(method: string, params: object = {}, sessionId?: string): Promise<T> {
    if (this.closed) return Promise.reject(new Error('The browser has closed.'));
    this.lastId += 1;
    const id = this.lastId;
    this.output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    return new Promise((resolve, reject) => {
      this.answers.set(id, { resolve: resolve as Answer['resolve'], reject });
    });
  }

  /**
   * Like `send`, but resolves to null on a failure. For commands that have no purpose once the browser or the
   * page is gone.
   */
  attempt<T = Record<string, unknown>>(
    method: string,
    params?: object,
    sessionId?: string,
  ): Promise<T | null> {
    return this.send<T>(method, params, sessionId).catch(() => null);
  }

  openSession(id: string, targetId: string): DevToolsSession {
    const session = new DevToolsSession(this, id, targetId);
    this.sessions.set(id, session);
    return session;
  }

  /** Whether the program has told the browser to end. */
  get isEndedByUs(): boolean {
    return this.isOurEnd;
  }

  /**
   * Ends the browser and waits until it is gone, even if it would stay without windows or doesn't answer any
   * more.
   */
  async endBrowser(): Promise<void> {
    this.isOurEnd = true;
    if (this.closed) return;
    const ended = new Promise((done) => this.once('closed', () => done(true)));
    void this.attempt('Browser.close');
    if (!(await Promise.race([ended, wait(ENDING_MS, false, { ref: false })]))) this.killBrowser();
    await ended;
  }

  private read(chunk: Buffer): void {
    let from = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, from)) {
      const text = Buffer.concat([...this.rest, chunk.subarray(from, end)]).toString('utf8');
      this.rest = [];
      from = end + 1;
      this.receive(JSON.parse(text));
    }
    if (from < chunk.length) this.rest.push(chunk.subarray(from));
  }

  private receive({ id, result, error, method, params = {}, sessionId }: DevToolsMessage): void {
    if (id !== undefined) {
      const answer = this.answers.get(id);
      this.answers.delete(id);
      if (error) answer?.reject(new Error(error.message));
      else answer?.resolve(result ?? {});
    } else if (method) {
      const receiver = sessionId === undefined ? this : this.sessions.get(sessionId);
      receiver?.emit('event', { method, params });
      if (method === 'Target.detachedFromTarget') this.closeSession(String(params.sessionId));
    }
  }

  private close(): void {
    if (this.closed) return;
    this.closed = true;
    for (const answer of this.answers.values()) answer.reject(new Error('The browser has closed.'));
    this.answers.clear();
    for (const id of this.sessions.keys()) this.closeSession(id);
    this.emit('closed');
  }

  private closeSession(id: string): void {
    const session = this.sessions.get(id);
    this.sessions.delete(id);
    session?.emit('closed');
  }
}

/** The part of the pipe that belongs to one page. It closes with the page. */
export class DevToolsSession extends EventEmitter<{ event: [DevToolsEvent]; closed: [] }> {
  constructor(
    readonly pipe: DevToolsPipe,
    private readonly id: string,
    /** The id of the page, which is also that of its main frame. */
    readonly targetId: string,
  ) {
    super();
  }

  send<T = Record<string, unknown>>(method: string, params?: object): Promise<T> {
    return this.pipe.send<T>(method, params, this.id);
  }

  attempt<T = Record<string, unknown>>(method: string, params?: object): Promise<T | null> {
    return this.pipe.attempt<T>(method, params, this.id);
  }

  /** Closes the page without asking it, for pages that no longer answer. */
  async closeUnasked(): Promise<void> {
    await this.pipe.attempt('Target.closeTarget', { targetId: this.targetId });
  }

  async toggleDeveloperTools(): Promise<void> {
    const { targetId } = this;
    const open = await this.pipe.attempt<{ targetId?: string }>('Target.getDevToolsTarget', { targetId });
    if (open?.targetId) await this.pipe.attempt('Target.closeTarget', { targetId: open.targetId });
    else await this.pipe.attempt('Target.openDevTools', { targetId });
  }
}
