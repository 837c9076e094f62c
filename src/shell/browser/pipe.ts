import { EventEmitter } from 'node:events';
import type { Readable, Writable } from 'node:stream';

type Answer = { resolve(result: Record<string, unknown>): void; reject(error: Error): void };

export interface DevToolsEvent {
  method: string;
  params: Record<string, unknown>;
  sessionId?: string;
}

/** The browser's debugging pipe: JSON messages, each ended by a NUL byte. */
export class DevToolsPipe extends EventEmitter<{ event: [DevToolsEvent]; closed: [] }> {
  private lastId = 0;
  private readonly answers = new Map<number, Answer>();
  private rest: Buffer[] = [];
  private closed = false;

  constructor(
    private readonly output: Writable,
    input: Readable,
  ) {
    super();
    input.on('data', (chunk: Buffer) => this.read(chunk));
    input.on('close', () => this.close());
    // A browser that has gone is reported by the input's end.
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

  private receive(message: {
    id?: number;
    result?: Record<string, unknown>;
    error?: { message: string };
    method?: string;
    params?: Record<string, unknown>;
    sessionId?: string;
  }): void {
    if (message.id === undefined) {
      const { method = '', params = {}, sessionId } = message;
      this.emit('event', { method, params, sessionId });
      return;
    }
    const answer = this.answers.get(message.id);
    this.answers.delete(message.id);
    if (message.error) answer?.reject(new Error(message.error.message));
    else answer?.resolve(message.result ?? {});
  }

  private close(): void {
    if (this.closed) return;
    this.closed = true;
    for (const answer of this.answers.values()) answer.reject(new Error('The browser has closed.'));
    this.answers.clear();
    this.emit('closed');
  }
}
