import { spawn } from 'node:child_process';
import { closeSync, constants, openSync, readSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { StringDecoder } from 'node:string_decoder';
import { ReadStream } from 'node:tty';
import { systemPath } from '../../../common/byte_names';
import { loadNativeModule } from './native_module';
import { closeForgottenTerminals, openTerminals } from './open_terminals';

/** The library's own part in C++. Its JavaScript loses the last output of a shell, see `readRest`. */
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
  /** The program has ended, and all that it printed was handed over. */
  onExit(exitCode: number, signal: number): void;
  onError(error: unknown): void;
}

/** Nobody holds the program's side of the terminal any more; its exit follows. */
const HUNG_UP = 'EIO';
/** The program runs as the person who runs us. */
const SAME_USER = -1;
const READ_BYTES = 64 * 1024;
/** More than a pseudo-terminal can hold; what other programs still print has no end. */
const MAX_REST_BYTES = 256 * 1024;
/** A program that prints without end is handed on in pieces of this much or this often. */
const PIECE_LENGTH = 32 * 1024;
const PIECE_MS = 4;
/** Who has read something within this time reads along, and the next turn finds room. */
const READS_ALONG_MS = 0.3;
/** A program that doesn't read is asked again after this part of the time that it has kept us waiting. */
const PAUSE_SHARE = 1 / 4;
const MAX_PAUSE_MS = 10;

/** Loads native code, so it belongs to the first start of a terminal. */
export const loadUnixLibrary = () => loadNativeModule<NativePty>('pty');

/** One program in a pseudo-terminal of Linux or macOS. */
export class UnixTerminal {
  readonly pid: number;
  private readonly fd: number;
  private readonly native: NativePty;
  private readonly reader: ReadStream;
  private readonly decoder = new StringDecoder('utf8');
  /**
   * The program's own side, held open here too. When the last one lets go of it, the reader takes that
   * for the end and drops what it has not read yet. Null where the system doesn't show it to us.
   */
  private readonly otherSide: number | null;
  private closed = false;
  private piece = '';
  private pieceTimer: NodeJS.Timeout | undefined;
  private readonly unwritten: Buffer[] = [];
  /** The rest is written in a later turn. */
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

  /** Throws when the terminal is broken; a program that doesn't read yet gets the rest later. */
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

  /** How the terminal treats keys now, in the words of `stty`; empty when that can't be told. */
  readModes(): Promise<string> {
    const { otherSide } = this;
    if (this.closed || otherSide === null) return Promise.resolve('');
    return new Promise((answer) => {
      let modes = '';
      // A child's input is set to wait for what it reads. With our own side that would hold up every read of ours.
      const stty = spawn('stty', ['-a'], { stdio: [otherSide, 'pipe', 'ignore'] });
      stty.stdout?.on('data', (block) => {
        modes += block;
      });
      stty.on('error', () => answer('')).on('close', () => answer(modes));
    });
  }

  /** What the program has printed so far is still handed over. */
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
    // Its number may be that of another file by now.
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

  /** What comes after a silence goes on at once, so that a typed key shows without delay. */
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

  /** Straight from the system, also while the reader rests: nothing is lost that was printed. */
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
      // Nothing is left: for now, since another program still has the terminal, or for good.
    }
  }
}

/** The library takes characters alone: a folder whose name holds other bytes is reached as one that is open. */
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
