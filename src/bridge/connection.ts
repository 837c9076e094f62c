import { NO_ANSWER, type ServiceFailure } from '../types/service_result';
import { LastingStream } from './lasting_stream';
import { sayOnPage } from './say_on_page';
import { decodeMessages, encodeWhatTravels, type Message } from './wire';

/** What is under way goes on after a break; whoever has waited this long is told that the outcome is unknown. */
const PATIENCE_MS = 10_000;

type Listener = (payload: unknown) => void;

/** The document's one ordered stream to the main process. Calls made before it is open wait for it. */
export class Connection {
  private readonly stream = new LastingStream();
  private patience: ReturnType<typeof setTimeout> | undefined;
  private readonly outbox: Message[] = [];
  private readonly calls = new Map<number, (answer: unknown) => void>();
  /** A list is replaced and never changed, so that an event goes to those who listened when it came. */
  private readonly listeners = new Map<string, readonly Listener[]>();
  private lastCall = 0;
  private inbox: Message[] = [];
  /** Of lists whose message is still to come. */
  private readonly pieces: unknown[][] = [];
  private readonly nextTask = new MessageChannel();

  constructor() {
    this.nextTask.port1.onmessage = () => this.deliver();
  }

  /** Ends with the connection, which another one continues. */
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

  /** Never rejects: a call that broke down, or that nobody answers, gives a failed result. */
  call(channel: string, args: unknown[]): Promise<unknown> {
    return new Promise((resolve) => {
      this.lastCall += 1;
      this.calls.set(this.lastCall, resolve);
      this.outbox.push(['call', this.lastCall, channel, args]);
      // Calls of one turn travel together.
      if (this.outbox.length === 1) queueMicrotask(() => this.flush());
    });
  }

  /** Gives back the way to stop listening. */
  listen(channel: string, callback: Listener): () => void {
    // One of its own, so that the same callback may listen twice.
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

  /** Time and again, for the calls that were there the time before. */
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
   * Whoever waits for an answer goes on before the next event is delivered: a session's first events
   * follow the answer that names the session.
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

/** One failing listener must not keep an event from the others. */
function notify(listener: Listener, payload: unknown): void {
  try {
    listener(payload);
  } catch (error) {
    reportError(error);
  }
}
