import { networkInterfaces } from 'node:os';
import type { Duplex } from 'node:stream';
import { MessageChannel, type MessagePort } from 'node:worker_threads';
import type { ServerHostKeyAlgorithm } from 'ssh2';
import type { ClientEvents } from '../ssh/client';
import { Connection, type StartedClient } from '../ssh/connection';
import type { SshConnectOptions } from '../ssh/options';
import { readPrivateKey } from '../ssh/private_key';
import type { LeftCommand } from './command';
import { type Arguments, type CallLimits, fileThread, type Method, type Result } from './file_thread';
import { received } from './messages';
import { PortStream } from './port_stream';
import type { ThreadClientStart } from './thread/thread_client';

/** The system's list of addresses is read no more often than this, since that takes a moment. */
const LOOK_EVERY_MS = 1000;

/** A connection for remote files and for commands, whose work is done in a thread of its own. */
export class WorkConnection extends Connection<ServerClient> {
  protected override get canBeCarried(): boolean {
    return true;
  }

  protected override start(
    options: SshConnectOptions,
    serverHostKey: ServerHostKeyAlgorithm[],
    events: ClientEvents,
  ): StartedClient<ServerClient> {
    const { host, port, username, password, privateKey, passphrase, transport } = options;
    const { keepaliveIntervalMs, keepaliveCountMax } = options;
    if (privateKey) readPrivateKey(privateKey, passphrase);
    const keepalive = { keepaliveIntervalMs, keepaliveCountMax };
    const login = { host, port, username, password, privateKey, passphrase, ...keepalive };
    const client = new ServerClient(
      { login, serverHostKey, transport: transport && passOn(transport) },
      events,
    );
    return { client, destroy: () => client.destroy() };
  }
}

export type OnLasting = (command: LeftCommand, isOver: boolean) => void;

/** The program's side of a connection that lives in the thread, where `ThreadClient` is its counterpart. */
export class ServerClient {
  private readonly thread = fileThread();
  private readonly id: number;
  private onFilesClosed = () => {};
  /** Called for each command that goes on should this program end, when it begins and when it is over. */
  onLasting: OnLasting = () => {};
  /** Called when the line carries nothing any more, and when it does so again. */
  onSilence = (_isSilent: boolean) => {};
  private isSilent = false;
  /** The connection has ended, or the server has closed what it is for. */
  hasEnded = false;
  /** This machine's own address on the line, where it is known. */
  private address: string | undefined;
  /** This machine has left the network in which the line began. */
  hasMoved = false;
  private lookedAt = 0;
  /** Counts the server's answers, whatever it was asked. */
  answers = 0;
  /** The shortest time in which the server has answered a small request: how far away it is. */
  wayMs = Number.POSITIVE_INFINITY;

  constructor(start: ThreadClientStart, events: ClientEvents) {
    this.id = this.thread.connect(start, (event) => {
      if ('ready' in event) {
        this.address = event.address;
        events.ready();
      } else if ('silent' in event) {
        this.isSilent = event.silent;
        this.onSilence(event.silent);
      } else if ('ended' in event) {
        this.hasEnded = true;
        events.ended(event.ended && received(event.ended));
      } else if ('heard' in event) {
        this.answers += 1;
        events.heard();
      } else if ('filesClosed' in event) {
        this.hasEnded = true;
        this.onFilesClosed();
      } else if ('lasting' in event) this.onLasting(event.lasting, event.isOver);
      else if ('questions' in event) {
        events.askPerson(event.questions, (answers) => this.tell('answerQuestions', [answers]));
      } else {
        const accept = (valid: boolean) => this.tell('answerHostKey', [valid]);
        events.checkHostKey(Buffer.from(event.hostKey), accept);
      }
    });
  }

  /**
   * The line carries nothing, or can't any more, because it has ended or this machine has left the network in which it
   * began.
   */
  get isLost(): boolean {
    const now = performance.now();
    if (this.address && now > this.lookedAt + LOOK_EVERY_MS) {
      this.hasMoved = !hasAddress(this.address);
      this.lookedAt = now;
    }
    return this.hasEnded || this.isSilent || this.hasMoved;
  }

  call<M extends Method>(method: M, args: Arguments<M>, limits?: CallLimits): Promise<Result<M>> {
    const asked = this.thread.call(this.id, method, args, limits);
    if (method === 'ask') this.measureWay(asked);
    return asked;
  }

  private measureWay(asked: Promise<unknown>): void {
    const start = performance.now();
    const measure = () => {
      this.wayMs = Math.min(this.wayMs, performance.now() - start);
    };
    // Failures don't count: some requests are refused on this machine, which takes no time at all.
    asked.then(measure, () => {});
  }

  async openFiles(onClosed: () => void, asRoot = false): Promise<void> {
    this.onFilesClosed = onClosed;
    await this.call('openFiles', [asRoot]);
  }

  end(): void {
    this.tell('end', []);
  }

  destroy(): void {
    this.thread.forget(this.id);
    this.tell('destroy', []);
  }

  /** Calls a method without waiting for its answer: a connection that has gone gives none. */
  private tell<M extends Method>(method: M, args: Arguments<M>): void {
    this.call(method, args).catch(() => {});
  }
}

function hasAddress(address: string): boolean {
  // The part behind "%" names the interface.
  const [own] = address.replace(/^::ffff:(?=\d+\.)/, '').split('%');
  return Object.values(networkInterfaces()).some((all) => all?.some((one) => one.address === own));
}

/**
 * The stream through a proxy or a jump host stays in this thread. The port passes its bytes to the other one.
 */
function passOn(transport: Duplex): MessagePort {
  const { port1, port2 } = new MessageChannel();
  const passage = new PortStream(port1);
  transport.pipe(passage).pipe(transport);
  transport.on('close', () => passage.destroy());
  passage.on('close', () => transport.destroy());
  return port2;
}
