import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import type { WebSocket, WebSocketServer } from 'ws';
import { LastingStream } from '../../bridge/lasting_stream';
import { decodeMessages, encodeWhatTravels, type Message } from '../../bridge/wire';
import type { InvokeHandler, ShellContents, ShellFrame } from '../types';

/**
 * In characters. When more waits for a page that isn't connected, further events are dropped. Terminals pause
 * long before that, but other senders don't.
 */
const MOST_KEPT = 64 * 1024 * 1024;

interface Document {
  contents: ShellContents;
  frame: ShellFrame;
}

/**
 * Carries calls, answers and events between the program and the page's main document, in order, over one
 * local socket.
 */
export class PageSocket {
  private server: Promise<WebSocketServer> | undefined;
  /** The documents that may connect, by a key that is valid for one connection. */
  private readonly keys = new Map<string, Document>();
  private readonly streams = new WeakMap<ShellFrame, PageStream>();
  private readonly handlers = new Map<string, InvokeHandler>();

  handle(channel: string, handler: InvokeHandler): void {
    this.handlers.set(channel, handler);
  }

  channels(): string[] {
    return [...this.handlers.keys()];
  }

  /**
   * Starts the server. This can be called before the first document asks, which then doesn't have to wait.
   */
  open(): Promise<WebSocketServer> {
    this.server ??= listen((socket, key) => {
      const document = this.keys.get(key);
      this.keys.delete(key);
      if (document) this.serve(socket, document);
      else socket.terminate();
    });
    return this.server;
  }

  /** The address at which this document can connect to the program. No other document can use it. */
  async admit(document: Document): Promise<string> {
    // A document that asks a second time keeps its stream, and gets what was sent to it meanwhile.
    if (!this.streams.has(document.frame)) this.streams.set(document.frame, new PageStream());
    const server = await this.open();
    const key = randomBytes(32).toString('hex');
    this.keys.set(key, document);
    return `ws://127.0.0.1:${(server.address() as AddressInfo).port}/${key}`;
  }

  /**
   * Sends an event to a document that has asked for its connection. For any other document, the event is
   * dropped.
   */
  send(frame: ShellFrame, channel: string, payload: unknown): void {
    this.streams.get(frame)?.send(['event', channel, payload]);
  }

  private serve(socket: WebSocket, document: Document): void {
    const stream = this.streams.get(document.frame);
    if (!stream) return;
    // The dropped events can't be sent any more, so the page starts afresh.
    if (stream.hasMissedEvents) document.contents.reload();
    stream.open(socket, (messages) => {
      // Each handler runs up to its first wait before the next one starts, so typed text keeps its order.
      for (const message of messages) {
        if (message[0] === 'call') void this.answer(stream, document, message[1], message[2], message[3]);
      }
    });
  }

  private async answer(stream: PageStream, document: Document, id: number, channel: string, args: unknown[]) {
    const handler = this.handlers.get(channel);
    if (!handler) {
      // The page recognises a missing operation by this very text.
      const missing = `Error invoking remote method '${channel}': Error: No handler registered for '${channel}'`;
      stream.send(['failure', id, missing]);
      return;
    }
    try {
      const event = { sender: document.contents, senderFrame: document.frame };
      stream.send(['answer', id, await handler(event, ...args)]);
    } catch (error) {
      stream.send(['failure', id, error instanceof Error ? error.message : String(error)]);
    }
  }
}

async function listen(admit: (socket: WebSocket, key: string) => void): Promise<WebSocketServer> {
  const { WebSocketServer } = await import('ws');
  const server = new WebSocketServer({
    host: '127.0.0.1',
    port: 0,
    perMessageDeflate: false,
    // There is no limit: a message that exceeds one would close the page's connection, and with it every
    // session.
    maxPayload: 0,
  });
  server.on('connection', (socket, request) => admit(socket, request.url?.slice(1) ?? ''));
  await once(server, 'listening');
  return server;
}

/**
 * The messages to one document. All that are sent in one turn of the event loop go into one frame: at 100,000
 * messages a second, each frame counts.
 */
class PageStream {
  hasMissedEvents = false;
  private readonly outbox: Message[] = [];
  private readonly stream = new LastingStream();
  private socket: WebSocket | undefined;

  open(socket: WebSocket, receive: (messages: Message[]) => void): void {
    // The last socket is closed at once. The page sends everything again that may still have been on its way
    // there.
    this.socket?.terminate();
    this.socket = socket;
    this.stream.open({ send: (frame) => socket.send(frame, { binary: false }) });
    socket.on('message', (data) => {
      const frame = String(data);
      if (this.socket === socket && this.stream.receive(frame)) receive(decodeMessages(frame));
    });
  }

  send(message: Message): void {
    const { socket, stream } = this;
    const isRead = socket !== undefined && socket.readyState === socket.OPEN;
    if (message[0] === 'event' && !isRead && stream.keptLength > MOST_KEPT) {
      this.hasMissedEvents = true;
      return;
    }
    this.outbox.push(message);
    if (this.outbox.length === 1) setImmediate(() => this.flush());
  }

  private flush(): void {
    const frames = encodeWhatTravels(this.outbox.splice(0), (message, reason) => {
      console.error(message[0], message[1], reason);
      if (message[0] === 'answer') this.send(['failure', message[1], reason]);
    });
    this.stream.send(frames);
  }
}
