import { NO_ANSWER, type ServiceFailure } from '../types/service_result';
import { LastingStream } from './lasting_stream';
import { sayOnPage } from './say_on_page';
import { decodeMessages, encodeWhatTravels, type Message } from './wire';

/**
 * After an interruption, running calls go on. A call that has waited this long gets the answer that its
 * outcome is unknown.
 */
const PATIENCE_MS = 10_000;

type Listener = (payload: unknown) => void;

/**
 * The page document's connection to the main process, which keeps all messages in order. Calls that are made
 * before it is open wait for it.
 */
export class Connection {
  private readonly stream = new LastingStream();
  private patience: ReturnType<typeof setTimeout> | undefined;
  private readonly outbox: Message[] = [];
  private readonly calls = new Map<number, (answer: unknown) => void>();
  /**
   * The listeners of each channel. A list is replaced and never changed, so that an event goes to those that
   * were listening when it came.
   */
  private readonly listeners = new Map<string, readonly Listener[]>();
  private lastCall = 0;
  private inbox: Message[] = [];
  /** Pieces of packed lists whose message hasn't arrived yet. */
  private readonly pieces: unknown[][] = [];
  private readonly nextTask = new MessageChannel();

  constructor() {
    this.nextTask.port1.onmessage = () => this.deliver();
  }

  /** Settles when this socket ends. Another one can then continue the stream. */
  open(address: string): Promise<void> {
    const socket = new WebSocket(address);
    socket.onmessage = ({ data }) => {
      if (this.stream.receive(data)) this.take(decodeMessages(data, this.pieces));
    };
    socket.onopen = () => {
      clearTimeout(this.patience);
      this.patience = undefined;
      this.stream.open(socket);
    };
    return new Promise((closed) => {
      socket.onclose = () => {
        if (!this.patience) this.losePatience();
        closed();
      };
    });
  }

  /** Never rejects: a call that fails, or that nobody answers, gives a failed result. */
  call(channel: string, args: unknown[]): Promise<unknown> {
    return new Promise((resolve) => {
      this.lastCall += 1;
      this.calls.set(this.lastCall, resolve);
      this.outbox.push(['call', this.lastCall, channel, args]);
      // All calls of one turn of the event loop are sent together.
      if (this.outbox.length === 1) queueMicrotask(() => this.flush());
    });
  }

  /** Gives the function that stops listening. */
  listen(channel: string, callback: Listener): () => void {
    // A new function for each listener, so that the same callback can listen twice.
    const listener: Listener = (payload) => callback(payload);
    const present = () => this.listeners.get(channel) ?? [];
    this.listeners.set(channel, [...present(), listener]);
    return () => {
      this.listeners.set(
        channel,
        present().filter((one) => one !== listener),
      );
    };
  }

  /** Runs again and again, and each time gives up the calls that were already waiting the time before. */
  private losePatience(): void {
    const { lastCall } = this;
    this.patience = setTimeout(() => {
      for (const call of this.calls.keys())
        if (call <= lastCall) this.settle(call, failure(sayOnPage('NO_ANSWER'), NO_ANSWER));
      this.losePatience();
    }, PATIENCE_MS);
  }

  private flush(): void {
    const frames = encodeWhatTravels(this.outbox.splice(0), ([, call], reason) =>
      this.settle(call as number, failure(reason)),
    );
    this.stream.send(frames);
  }

  private take(messages: Message[]): void {
    const isIdle = this.inbox.length === 0;
    this.inbox = isIdle ? messages : this.inbox.concat(messages);
    if (isIdle) this.deliver();
  }

  /**
   * Code that waits for an answer runs before the next event is delivered. This matters because a session's
   * first events follow the answer with its id.
   */
  private deliver(): void {
    let at = 0;
    for (let answered = false; at < this.inbox.length; at++) {
      const message = this.inbox[at] as Message;
      const isEvent = message[0] === 'event';
      if (isEvent && answered) break;
      answered = !isEvent;
      this.receive(message);
    }
    this.inbox = this.inbox.slice(at);
    if (this.inbox.length > 0) this.nextTask.port2.postMessage(null);
  }

  private receive(message: Message): void {
    switch (message[0]) {
      case 'answer':
        this.settle(message[1], message[2]);
        break;
      case 'failure':
        this.settle(message[1], failure(message[2]));
        break;
      case 'event':
        for (const listener of this.listeners.get(message[1]) ?? []) notify(listener, message[2]);
        break;
      case 'call':
        break;
    }
  }

  private settle(id: number, answer: unknown): void {
    this.calls.get(id)?.(answer);
    this.calls.delete(id);
  }
}

function failure(error: string, code?: string): ServiceFailure {
  return { ok: false, error, ...(code && { code }) };
}

/** An error in one listener must not keep the event from the others. */
function notify(listener: Listener, payload: unknown): void {
  try {
    listener(payload);
  } catch (error) {
    reportError(error);
  }
}
