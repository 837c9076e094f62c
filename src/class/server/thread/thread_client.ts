import { Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import type { MessagePort } from 'node:worker_threads';
import type { Client, ServerHostKeyAlgorithm, SFTPWrapper } from 'ssh2';
import { dropLine } from '../../../common/drop_line';
import { CodedError } from '../../../common/errors';
import { say } from '../../../common/say';
import { unlessSilent } from '../../../common/silence_limit';
import { piecesOf } from '../../../types/packed_list';
import { NO_ANSWER } from '../../../types/service_result';
import { type Login, openSocket, startClient } from '../../ssh/client';
import { Heartbeat } from '../../ssh/heartbeat';
import { CommandError, type CommandNews, type CommandOptions, type CommandResult } from '../command';
import { type CallContext, sendable, type ThreadClientEvent } from '../messages';
import { PortStream } from '../port_stream';
import { RemoteFiles } from '../remote_files';
import { STATUS_CODE } from '../sftp_numbers';
import { readListing } from './directory_listing';
import { BECOME_ROOT } from './guarded_script';
import { LastingShell } from './lasting_shell';
import { LocalFile, PieceError } from './local_file';
import { LongCommand, runInThread } from './running_command';

export interface ThreadClientStart {
  login: Login;
  serverHostKey: ServerHostKeyAlgorithm[];
  /** Carries the connection in place of a TCP connection of its own. */
  transport: MessagePort | undefined;
}

/** Requests that the library takes as they are; their last argument takes the answer. */
export type PlainRequest =
  | 'stat'
  | 'lstat'
  | 'fstat'
  | 'fsetstat'
  | 'setstat'
  | 'chmod'
  | 'chown'
  | 'realpath'
  | 'readlink'
  | 'symlink'
  | 'mkdir'
  | 'rmdir'
  | 'opendir'
  | 'readdir'
  | 'open'
  | 'close'
  | 'rename'
  | 'ext_openssh_fsync'
  | 'ext_openssh_rename'
  | 'ext_openssh_statvfs'
  | 'unlink';

/** A local file as it was when it was opened. */
export interface OpenLocalFile {
  id: number;
  size: number;
  isFile: boolean;
}

interface Protocol {
  subsystem(channel: number, name: string, wantsReply: boolean): void;
  exec(channel: number, command: string, wantsReply: boolean): void;
}

/**
 * Starts the server's program for files as root, from the folders where distributions keep it. Any login
 * shell can read this line.
 */
const ROOT_FILES =
  `exec sh -c '${BECOME_ROOT}; for one in /usr/lib/openssh /usr/libexec/openssh /usr/lib/ssh /usr/libexec /usr/lib; do
[ ! -x $one/sftp-server ] || exec "$@" $one/sftp-server;
done; exit 127'`.replaceAll('\n', ' ');

/** The program hears of answers no more often than this: its limits for silence look every second. */
const HEARD_EVERY_MS = 500;
/** Shorter than the second after which the limits for silence look again. */
const STORING_EVERY_MS = 900;

/**
 * Milliseconds. A person who opens a folder waits no longer until another way to the server is looked for.
 */
const PATIENCE = { answered: 2000, silent: 4000 };

type Answer<T> = (error?: Error | null, value?: T) => void;

/** One connection with a server, and the local files that are moved over it. The program calls its methods. */
export class ThreadClient {
  private readonly socket: Duplex;
  private readonly client: Client;
  private readonly localFiles = new Map<number, LocalFile>();
  private readonly commands = new Map<string, LongCommand>();
  /** Local files that are being opened, which may take long on a disk of the network. */
  private opening = 0;
  private lastId = 0;
  private files: SFTPWrapper | undefined;
  private shell: LastingShell | undefined;
  private asRoot = false;
  private isDestroyed = false;
  private answers = 0;
  private heardAt = 0;
  private heartbeat: Heartbeat | undefined;
  /** The number of calls that wait for their answers. */
  private waiting = 0;
  private acceptKey: ((valid: boolean) => void) | undefined;
  private takeAnswers: ((answers: string[]) => void) | undefined;

  constructor(
    { login, serverHostKey, transport }: ThreadClientStart,
    private readonly tell: (event: ThreadClientEvent) => void,
  ) {
    this.socket = transport ? new PortStream(transport) : openSocket(login.host, login.port);
    this.client = startClient(login, serverHostKey, this.socket, {
      ready: () => {
        this.heartbeat = new Heartbeat(this.client, 0, (silent) => tell({ silent }), PATIENCE);
        this.socket.on('data', () => this.hearLine());
        tell({ ready: true, address: this.socket instanceof Socket ? this.socket.localAddress : undefined });
      },
      ended: (error) => tell({ ended: error && sendable(error) }),
      checkHostKey: (key, accept) => {
        this.acceptKey = accept;
        tell({ hostKey: new Uint8Array(key) });
      },
      askPerson: (questions, answer) => {
        this.takeAnswers = answer;
        tell({ questions });
      },
      heard: () => this.heard(),
    });
  }

  answerHostKey(_call: CallContext, valid: boolean): void {
    this.acceptKey?.(valid);
  }

  answerQuestions(_call: CallContext, answers: string[]): void {
    this.takeAnswers?.(answers);
  }

  /** Tells the server that the connection ends. */
  end(): void {
    this.client.end();
  }

  /** Waits for the answer to a call, and checks meanwhile that the line still carries anything. */
  async watch<T>(asked: T): Promise<Awaited<T>> {
    this.waiting += 1;
    this.heartbeat?.expect();
    try {
      return await asked;
    } finally {
      this.waiting -= 1;
    }
  }

  private hearLine(): void {
    this.heartbeat?.hear();
    if (this.waiting > 0) this.heartbeat?.expect();
  }

  /** The program will call nothing of this client any more. */
  get isOver(): boolean {
    return this.isDestroyed && this.localFiles.size === 0 && this.opening === 0;
  }

  /** Cuts the connection. Local files stay open until they are closed. */
  destroy(): void {
    this.isDestroyed = true;
    this.heartbeat?.stop();
    if (this.heartbeat?.isSilent) dropLine(this.socket);
    else this.socket.destroy();
  }

  openFiles(_call: CallContext, asRoot = false): Promise<void> {
    this.asRoot = asRoot;
    if (asRoot) this.startFilesAsRoot();
    return new Promise((resolve, reject) => {
      this.client.sftp((error, files) => {
        if (error) return reject(error);
        this.files = files;
        // An answer that can't be read ends the channel, and the close event that follows reports it.
        files.on('error', () => {});
        files.on('close', () => this.tell({ filesClosed: true }));
        resolve();
      });
    });
  }

  /**
   * The library can only ask for the server's own file service, which has the rights of the login. So that
   * request is replaced by a command that starts the same service as root.
   */
  private startFilesAsRoot(): void {
    const { _protocol: protocol } = this.client as unknown as { _protocol: Protocol };
    protocol.subsystem = (channel, _name, wantsReply) => protocol.exec(channel, ROOT_FILES, wantsReply);
  }

  async ask(_call: CallContext, request: PlainRequest, ...args: unknown[]): Promise<unknown> {
    // While a server's disk stores a file, the server answers nothing else. That doesn't count as silence.
    const storing =
      request === 'ext_openssh_fsync' ? setInterval(() => this.heard(), STORING_EVERY_MS) : undefined;
    try {
      return await this.answered((files, answer) => {
        (files[request] as (...all: unknown[]) => void).call(files, ...args, answer);
      });
    } finally {
      clearInterval(storing);
    }
  }

  /** Gives the pieces of a `PackedList`, since the program only passes them on to the page. */
  async listDirectory(
    call: CallContext,
    path: string,
    without: string[],
  ): Promise<Uint8Array<ArrayBuffer>[]> {
    const files = new RemoteFiles({
      call: async (method, args) =>
        (this[method] as (...all: unknown[]) => Promise<never>).call(this, call, ...args),
    });
    const late = () => new CodedError(say('SERVER_SILENT'), NO_ANSWER);
    return piecesOf(await unlessSilent(readListing(files, path, without), () => this.answers, late));
  }

  /** May give fewer bytes than were asked for, and gives none at the file's end. */
  async read(_call: CallContext, file: Buffer, position: number, length: number): Promise<Buffer> {
    const block = Buffer.allocUnsafeSlow(length);
    return block.subarray(0, await this.readInto(block, file, position));
  }

  write(_call: CallContext, file: Buffer, position: number, block: Buffer): Promise<void> {
    return this.answered((files, answer) => files.write(file, block, 0, block.length, position, answer));
  }

  runCommand({ signal }: CallContext, command: string, options: CommandOptions): Promise<CommandResult> {
    return runInThread(this.client, command, options, signal, this.tell);
  }

  beginCommand(_call: CallContext, id: string, command: string, options: CommandOptions): void {
    this.commands.set(id, new LongCommand(this.client, command, options, this.tell));
  }

  /**
   * Gives what a command has printed since the last call. A command that has ended is forgotten once somebody
   * has heard of it.
   */
  async waitForCommand({ signal }: CallContext, id: string, limitMs: number): Promise<CommandNews> {
    const command = this.commands.get(id);
    if (!command) throw new CommandError('COMMAND_UNKNOWN');
    let isRunning = false;
    try {
      const news = await command.wait(limitMs, signal);
      ({ isRunning } = news);
      return news;
    } finally {
      if (!isRunning) this.commands.delete(id);
    }
  }

  /** Waits for all long commands to end, or kills them. */
  async endCommands(_call: CallContext, kills: boolean): Promise<void> {
    const commands = [...this.commands.values()];
    if (kills) for (const command of commands) command.kill();
    await Promise.all(commands.map((command) => command.ended()));
  }

  runToEnd(_call: CallContext, script: string): Promise<number> {
    if (!this.shell || this.shell.isOver) this.shell = new LastingShell(this.client, this.asRoot);
    return this.shell.run(script);
  }

  async openLocalFile(
    _call: CallContext,
    path: string,
    flags: string,
    rights?: number,
  ): Promise<OpenLocalFile> {
    this.opening += 1;
    const file = await LocalFile.open(path, flags, rights).finally(() => {
      this.opening -= 1;
    });
    this.lastId += 1;
    this.localFiles.set(this.lastId, file);
    return { id: this.lastId, size: file.size, isFile: file.isFile };
  }

  syncLocalFile(_call: CallContext, id: number): Promise<void> {
    return this.localFile(id).sync();
  }

  async closeLocalFile(_call: CallContext, id: number): Promise<void> {
    const file = this.localFiles.get(id);
    this.localFiles.delete(id);
    await file?.close();
  }

  /** Writes so many bytes of the server's file to the same place in a local one. */
  async download(
    _call: CallContext,
    from: Buffer,
    to: number,
    offset: number,
    length: number,
  ): Promise<void> {
    await this.localFile(to).fill(offset, length, async (part, position) => {
      for (let done = 0; done < part.length; ) {
        const read = await this.readInto(part.subarray(done), from, position + done);
        if (read === 0) throw new PieceError('PIECE_MISSING');
        done += read;
      }
    });
  }

  /** Writes so many bytes of a local file to the same place in the server's. */
  async upload(call: CallContext, from: number, to: Buffer, offset: number, length: number): Promise<void> {
    await this.localFile(from).empty(offset, length, (part, position) =>
      this.write(call, to, position, part),
    );
  }

  private localFile(id: number): LocalFile {
    const file = this.localFiles.get(id);
    if (!file) throw new Error('The file is closed.');
    return file;
  }

  /** Gives how many bytes were read; zero at the file's end. */
  private async readInto(block: Buffer, file: Buffer, position: number): Promise<number> {
    const reading = this.answered<number>((files, answer) =>
      files.read(file, block, 0, block.length, position, answer),
    );
    const read = await reading.catch((error) => {
      if (error.code === STATUS_CODE.EOF) return 0;
      throw error;
    });
    return read ?? 0;
  }

  private answered<T>(request: (files: SFTPWrapper, answer: Answer<T>) => void): Promise<T> {
    return new Promise((resolve, reject) => {
      if (!this.files) throw new Error(say('NOT_CONNECTED'));
      request(this.files, (error, value) => {
        this.heard();
        if (error) reject(error);
        else resolve(value as T);
      });
    });
  }

  private heard(): void {
    this.answers += 1;
    if (performance.now() - this.heardAt < HEARD_EVERY_MS) return;
    this.heardAt = performance.now();
    this.tell({ heard: true });
  }
}
