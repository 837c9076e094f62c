/**
 * Works inside one exact directory. A path leads to a directory only until somebody renames it or puts a link
 * in its place; a pinned directory stays the same until it is released.
 */

import type { BigIntStats } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { systemPath } from '../../common/byte_names';
import { isSha256 } from '../../common/digest';
import { withDeadline } from '../../local/deadline';
import { LocalError } from '../../local/local_error';
import { isLocalFilePathWithin, localFilePathKey } from '../../local/path';
import { realPathOf } from '../../local/real_path';
import { SEARCHED_FILE_BYTES } from '../../local/search_limits';
import type { NodeIdentity, NodeInfo, PinningOperations } from '../../native/operations';
import type { LocalErrorCode } from '../../types/local_error_code';
import type {
  LocalDirectoryIdentity,
  LocalSearchDirectoryAccess,
  LocalSearchDirectoryStream,
  LocalSearchFileHandle,
  LocalSearchNodeInfo,
} from '../../types/local_pinned_directory';
import type { LocalPlatform } from '../../types/local_profile';
import { nativeHelper } from '../process/native_helper';
import { type Input, type NativeProcess, NoNativeAnswer, type Output } from '../process/native_process';
import { requireOwnPlatform, type SystemCodes, withSystemCodes } from './native_calls';

const ANY_FILE_BYTES = 1024 ** 4;
/** Each question is a small one. If the answer takes longer than this, the drive has gone. */
const SILENCE_LIMIT_MS = 10_000;
/** A process that takes longer than this to release its directory is ended. */
const RELEASE_LIMIT_MS = 1000;

const CODES: SystemCodes = {
  EACCES: 'LOCAL_FILE_PERMISSION_DENIED',
  EPERM: 'LOCAL_FILE_PERMISSION_DENIED',
  ESHARE: 'LOCAL_FILE_PERMISSION_DENIED',
  ENOENT: 'LOCAL_FILE_NOT_FOUND',
  ENOTDIR: 'LOCAL_FILE_NOT_FOUND',
  ELOOP: 'LOCAL_FILE_CHANGED',
};

/**
 * Runs the work in the root, or in a directory below it that is reached through no link. Settles when the
 * directory has been released.
 */
export async function withLocalSearchDirectory<T>(
  platform: LocalPlatform,
  root: string,
  rootInfo: LocalDirectoryIdentity,
  directory: string,
  signal: AbortSignal,
  run: (access: LocalSearchDirectoryAccess) => Promise<T>,
): Promise<T> {
  check(signal);
  if (!isLocalFilePathWithin(root, directory, platform)) throw new LocalError('LOCAL_PATH_INVALID');
  const { real, info } = await lookAt(directory, signal);
  if (localFilePathKey(real, platform) !== localFilePathKey(directory, platform))
    throw new LocalError('LOCAL_FILE_CHANGED');
  if (!info.isDirectory()) throw new LocalError('LOCAL_FILE_UNSUPPORTED');

  const pinned = new LocalFileSearchPlatform(platform, signal, { maxFileBytes: ANY_FILE_BYTES });
  try {
    await pinned.pin(root, rootInfo, directory, info);
    check(signal);
    const result = await run(pinned.access());
    check(signal);
    return result;
  } finally {
    await pinned.close();
  }
}

async function lookAt(directory: string, signal: AbortSignal): Promise<{ real: string; info: BigIntStats }> {
  try {
    return await withDeadline(signal, SILENCE_LIMIT_MS, async () => ({
      real: await realPathOf(directory),
      info: await lstat(systemPath(directory), { bigint: true }),
    }));
  } catch (error) {
    check(signal);
    throw error;
  }
}

/**
 * Pins one directory after the other, in one helper process. Calls wait for their turn. A cancel, or the end
 * of the process, closes this for good.
 */
export class LocalFileSearchPlatform {
  readonly #platform: LocalPlatform;
  readonly #signal: AbortSignal;
  readonly #maxFileBytes: number;
  readonly #cancel = () => void this.close();

  #process: NativeProcess | null = null;
  #turn: Promise<unknown> = Promise.resolve();
  /** Ends the wait of the running call; null when none is running. */
  #giveUp: ((code?: LocalErrorCode) => void) | null = null;
  #closed: Promise<void> | null = null;
  #pinnedDevice: bigint | null = null;

  constructor(
    platform: LocalPlatform,
    signal: AbortSignal,
    { maxFileBytes = SEARCHED_FILE_BYTES }: { maxFileBytes?: number } = {},
  ) {
    const isAllowed = maxFileBytes >= SEARCHED_FILE_BYTES && maxFileBytes <= ANY_FILE_BYTES;
    if (!Number.isInteger(maxFileBytes) || !isAllowed) throw new LocalError('LOCAL_REQUEST_INVALID');
    this.#platform = platform;
    this.#signal = signal;
    this.#maxFileBytes = maxFileBytes;
    signal.addEventListener('abort', this.#cancel, { once: true });
  }

  /** Pins another directory. The previous one is released even if this fails. */
  async pin(
    root: string,
    rootInfo: LocalDirectoryIdentity,
    directory: string,
    info: LocalDirectoryIdentity,
  ): Promise<void> {
    this.#pinnedDevice = null;
    const request = {
      path: directory,
      ...this.#identity(info),
      root: { path: root, ...this.#identity(rootInfo) },
    };
    const device = await this.#ask('pinFolder', request);
    if (device !== null) this.#pinnedDevice = BigInt(device);
  }

  /** The number of the volume that holds the pinned directory. Only Windows has it. */
  directoryDevice(): bigint {
    if (this.#closed || this.#pinnedDevice === null) throw new LocalError('LOCAL_FILE_CHANGED');
    return this.#pinnedDevice;
  }

  /** On Windows, keeps other programs from writing to a file until the directory is released. */
  async guardReadOnlyFile(
    name: string,
    { dev, ino }: Pick<LocalDirectoryIdentity, 'dev' | 'ino'>,
    digest: string,
  ): Promise<void> {
    const isName = name !== '' && name !== '.' && name !== '..' && !/[\\/:\0]/.test(name);
    if (this.#platform !== 'win32' || !isName || !isSha256(digest))
      throw new LocalError('LOCAL_REQUEST_INVALID');
    this.directoryDevice();
    await this.#ask('guardFile', { name, device: String(dev), inode: String(ino), digest });
  }

  async release(): Promise<void> {
    this.#pinnedDevice = null;
    if (!this.#closed) await this.#ask('releaseFolder', undefined);
  }

  access(): LocalSearchDirectoryAccess {
    const access: LocalSearchDirectoryAccess = {
      opendir: async () => this.#names(),
      lstat: async (name) => infoOf(await this.#ask('infoOf', { name })),
      open: async (name) => this.#file(await this.#ask('openFile', { name, maxBytes: this.#maxFileBytes })),
    };
    if (this.#platform === 'win32') access.guardReadOnlyFile = this.guardReadOnlyFile.bind(this);
    return access;
  }

  /** Settles when nothing is held any more. */
  close(): Promise<void> {
    this.#closed ??= this.#end();
    return this.#closed;
  }

  async #end(): Promise<void> {
    this.#signal.removeEventListener('abort', this.#cancel);
    const process = this.#process;
    if (!process) return;
    if (this.#giveUp) {
      this.#giveUp();
      await process.kill();
      return;
    }
    const limit = setTimeout(() => void process.kill(), RELEASE_LIMIT_MS);
    try {
      await process.ask('releaseFolder', undefined);
      nativeHelper.giveBack(process);
    } catch {
      // The end of the process also releases its directory.
      await process.kill();
    } finally {
      clearTimeout(limit);
    }
  }

  #names(): LocalSearchDirectoryStream {
    let names: string[] = [];
    return {
      read: async () => {
        if (names.length === 0) names = await this.#ask('readNames', undefined);
        const name = names.shift();
        return name === undefined ? null : { name };
      },
      close: async () => {
        if (!this.#closed) await this.#ask('endNames', undefined);
      },
    };
  }

  #file(file: number): LocalSearchFileHandle {
    return {
      stat: async () => infoOf(await this.#ask('infoOf', { file })),
      read: async (buffer, offset, length, position) => {
        const request = { file, length, position, maxBytes: this.#maxFileBytes };
        const bytes = Buffer.from(await this.#ask('readFile', request), 'base64');
        buffer.set(bytes, offset);
        return { bytesRead: bytes.length };
      },
      close: async () => {
        if (!this.#closed) await this.#ask('closeFile', file);
      },
    };
  }

  #ask<N extends keyof PinningOperations>(operation: N, input: Input<N>): Promise<Output<N>> {
    const answer = this.#turn.then(() => this.#answer(operation, input));
    this.#turn = answer.catch(() => undefined);
    return answer;
  }

  async #answer<N extends keyof PinningOperations>(operation: N, input: Input<N>): Promise<Output<N>> {
    requireOwnPlatform(this.#platform);
    check(this.#signal);
    if (this.#closed) throw canceled();
    this.#process ??= nativeHelper.take();
    const process = this.#process;
    const givenUp = new Promise<never>((_, reject) => {
      this.#giveUp = (code = 'LOCAL_OPERATION_CANCELED') => reject(new LocalError(code));
    });
    const silence = setTimeout(() => {
      this.#giveUp?.('LOCAL_OPERATION_TIMEOUT');
      void this.close();
    }, SILENCE_LIMIT_MS).unref();
    try {
      return await Promise.race([withSystemCodes(CODES, process.ask(operation, input)), givenUp]);
    } catch (error) {
      if (!(error instanceof NoNativeAnswer)) throw error;
      if (error.reason === 'faulty') throw new LocalError('LOCAL_INTERNAL_ERROR');
      void this.close();
      throw new LocalError('LOCAL_FILE_UNSUPPORTED');
    } finally {
      clearTimeout(silence);
      this.#giveUp = null;
    }
  }

  /** On Windows files have no mode. */
  #identity({ dev, ino, mode }: LocalDirectoryIdentity): NodeIdentity {
    const identity = { device: String(dev), inode: String(ino) };
    return this.#platform === 'win32' ? identity : { ...identity, mode: String(mode) };
  }
}

const KIND = { mask: 0o170000n, file: 0o100000n, directory: 0o040000n, link: 0o120000n };

function infoOf(info: NodeInfo): LocalSearchNodeInfo {
  const mode = BigInt(info.mode);
  const mtimeNs = BigInt(info.mtimeNs);
  const kind = mode & KIND.mask;
  return {
    dev: BigInt(info.dev),
    ino: BigInt(info.ino),
    mode,
    size: BigInt(info.size),
    mtimeNs,
    ctimeNs: BigInt(info.ctimeNs),
    mtimeMs: mtimeNs / 1_000_000n,
    isFile: () => kind === KIND.file,
    isDirectory: () => kind === KIND.directory,
    isSymbolicLink: () => kind === KIND.link,
  };
}

function check(signal: AbortSignal): void {
  if (signal.aborted) throw canceled();
}

const canceled = () => new LocalError('LOCAL_OPERATION_CANCELED');
