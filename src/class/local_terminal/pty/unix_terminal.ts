import { spawn } from 'node:child_process';
import { closeSync, constants, openSync, readSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { StringDecoder } from 'node:string_decoder';
import { ReadStream } from 'node:tty';
import { systemPath } from '../../../common/byte_names';
import { loadNativeModule } from './native_module';
import { closeForgottenTerminals, openTerminals } from './open_terminals';

/**
 * The C++ part of the library, which is used directly: the library's JavaScript loses the last output of a
 * shell, see `readRest`.
 */
interface NativePty {
  fork(
    file: string,
    args: string[],
    environment: string[],
    directory: string,
    cols: number,
    rows: number,
    uid: number,
    gid: number,
    utf8: boolean,
    helper: string,
    onExit: (exitCode: number, signal: number) => void,
  ): { fd: number; pid: number; pty: string };
  resize(fd: number, cols: number, rows: number): void;
}

export interface UnixTerminalOptions {
  executable: string;
  args: string[];
  environment: Record<string, string>;
  directory: string;
  cols: number;
  rows: number;
}

export interface UnixTerminalEvents {
  onData(text: string): void;
  /** Called when the program has ended and all that it printed was handed over. */
  onExit(exitCode: number, signal: number): void;
  onError(error: unknown): void;
}

/** The error when no program holds the other side of the terminal any more. The exit follows. */
const HUNG_UP = 'EIO';
/** Stands for the user who runs this program. */
const SAME_USER = -1;
const READ_BYTES = 64 * 1024;
/**
 * More than a pseudo-terminal can hold. The limit is needed because other programs in the terminal may go on
 * printing for ever.
 */
const MAX_REST_BYTES = 256 * 1024;
/**
 * The output of a program that prints without a pause is handed on in pieces of this length, or in this
 * interval.
 */
const PIECE_LENGTH = 32 * 1024;
const PIECE_MS = 4;
/**
 * If the program has read something within this time, it is reading along, and the next turn of the event
 * loop will find room.
 */
const READS_ALONG_MS = 0.3;
/** Otherwise the next try comes after this share of the time for which the program hasn't read. */
const PAUSE_SHARE = 1 / 4;
const MAX_PAUSE_MS = 10;

/** Loads native code, so call it only when a terminal starts. */
export const loadUnixLibrary = () => loadNativeModule<NativePty>('pty');

/** A program in a pseudo-terminal of Linux or macOS. */
export class UnixTerminal {
  readonly pid: number;
  private readonly fd: number;
  private readonly native: NativePty;
  private readonly reader: ReadStream;
  private readonly decoder = new StringDecoder('utf8');
  /**
   * The program's own side of the terminal, which is held open here too. When the last program closes it, the
   * reader takes that for the end, and drops what it hasn't read yet. Null if the system doesn't let us open
   * it.
   */
  private readonly otherSide: number | null;
  private closed = false;
  private piece = '';
  private pieceTimer: NodeJS.Timeout | undefined;
  private readonly unwritten: Buffer[] = [];
  /** True while the rest of the input waits for a later turn. */
  private writesLater = false;
  private lastWrite = 0;

  constructor(
    options: UnixTerminalOptions,
    private readonly events: UnixTerminalEvents,
  ) {
    const { folder, module: native } = loadUnixLibrary();
    const openBefore = process.platform === 'darwin' ? openTerminals() : null;
    using directory = reach(options.directory);
    const { fd, pid, pty } = native.fork(
      options.executable,
      options.args,
      Object.entries(options.environment).map(([name, value]) => `${name}=${value}`),
      directory.path,
      options.cols,
      options.rows,
      SAME_USER,
      SAME_USER,
      true,
      join(folder, 'spawn-helper'),
      (exitCode, signal) => this.end(exitCode, signal),
    );
    this.native = native;
    this.fd = fd;
    this.pid = pid;
    this.otherSide = holdOpen(pty);
    if (openBefore) closeForgottenTerminals(openBefore, [fd, this.otherSide]);
    const reading = {
      readable: true,
      onread: {
        buffer: Buffer.allocUnsafe(READ_BYTES),
        callback: (length: number, bytes: Buffer) => {
          this.receive(bytes.subarray(0, length));
          return true;
        },
      },
    };
    this.reader = new ReadStream(fd, reading);
    this.reader.on('error', (error: NodeJS.ErrnoException) => {
      if (error.code !== HUNG_UP) this.events.onError(error);
    });
    this.reader.resume();
  }

  /** Throws if the terminal is broken. A program that isn't reading gets the rest of the text later. */
  write(text: string): void {
    this.unwritten.push(Buffer.from(text));
    if (!this.writesLater) this.writeOn();
  }

  resize(cols: number, rows: number): void {
    if (!this.reader.destroyed) this.native.resize(this.fd, cols, rows);
  }

  pause(): void {
    this.reader.pause();
  }

  resume(): void {
    this.reader.resume();
  }

  /** The terminal's settings for keys, as `stty` prints them; empty if they can't be read. */
  readModes(): Promise<string> {
    const { otherSide } = this;
    if (this.closed || otherSide === null) return Promise.resolve('');
    return new Promise((answer) => {
      let modes = '';
      // Node makes a child's input blocking. With our own side of the terminal that would make every read of
      // ours block, so the child gets the other side.
      const stty = spawn('stty', ['-a'], { stdio: [otherSide, 'pipe', 'ignore'] });
      stty.stdout?.on('data', (block) => {
        modes += block;
      });
      stty.on('error', () => answer('')).on('close', () => answer(modes));
    });
  }

  /** Closes the terminal. The text that the program has printed so far is still handed over. */
  hangUp(): void {
    if (this.closed) return;
    if (!this.reader.destroyed) this.readRest();
    this.deliver();
    this.close();
  }

  private close(): void {
    if (this.closed) return;
    this.closed = true;
    clearTimeout(this.pieceTimer);
    if (this.otherSide !== null) closeSync(this.otherSide);
    this.reader.destroy();
  }

  private writeOn(): void {
    this.writesLater = false;
    // After the reader is closed, the number may belong to another open file.
    if (this.reader.destroyed) return;
    for (let next = this.unwritten[0]; next; next = this.unwritten[0]) {
      try {
        const written = writeSync(this.fd, next);
        this.lastWrite = performance.now();
        if (written < next.length) this.unwritten[0] = next.subarray(written);
        else this.unwritten.shift();
      } catch (error) {
        const { code } = error as NodeJS.ErrnoException;
        if (code === HUNG_UP) return;
        if (code !== 'EAGAIN') throw error;
        this.writesLater = true;
        const waited = performance.now() - this.lastWrite;
        if (waited < READS_ALONG_MS) setImmediate(() => this.writeLater());
        else setTimeout(() => this.writeLater(), Math.min(waited * PAUSE_SHARE, MAX_PAUSE_MS));
        return;
      }
    }
  }

  private writeLater(): void {
    try {
      this.writeOn();
    } catch (error) {
      this.events.onError(error);
    }
  }

  /** Output after a silence is handed on at once, so that a typed key shows without delay. */
  private receive(bytes: Buffer): void {
    this.piece += this.decoder.write(bytes);
    if (!this.pieceTimer || this.piece.length >= PIECE_LENGTH) this.deliver();
    this.pieceTimer ??= setTimeout(() => this.endPiece(), PIECE_MS);
  }

  private endPiece(): void {
    this.pieceTimer = undefined;
    if (this.piece === '') return;
    this.deliver();
    this.pieceTimer = setTimeout(() => this.endPiece(), PIECE_MS);
  }

  private deliver(): void {
    const { piece } = this;
    this.piece = '';
    if (piece !== '') this.events.onData(piece);
  }

  private end(exitCode: number, signal: number): void {
    if (!this.reader.destroyed) this.readRest();
    if (!this.closed) this.deliver();
    this.close();
    this.events.onExit(exitCode, signal);
  }

  /**
   * Reads what is left directly from the system, even while the reader is paused, so that no printed text is
   * lost.
   */
  private readRest(): void {
    const buffer = Buffer.allocUnsafe(READ_BYTES);
    let rest = 0;
    try {
      while (rest < MAX_REST_BYTES) {
        const length = readSync(this.fd, buffer);
        if (length === 0) return;
        this.piece += this.decoder.write(buffer.subarray(0, length));
        rest += length;
      }
    } catch {
      // Nothing is left to read, at least for now: another program may still have the terminal.
    }
  }
}

/**
 * A path for the library, which takes only characters. If the folder's name holds other bytes, the folder is
 * opened, and the path leads to the open folder.
 */
function reach(directory: string): { path: string } & Disposable {
  const path = systemPath(directory);
  if (typeof path === 'string') return { path, [Symbol.dispose]: () => {} };
  const held = openSync(path, constants.O_RDONLY);
  return { path: `/proc/self/fd/${held}`, [Symbol.dispose]: () => closeSync(held) };
}

function holdOpen(terminal: string): number | null {
  try {
    return openSync(terminal, constants.O_RDWR | constants.O_NOCTTY);
  } catch {
    return null;
  }
}
