/**
 * Finds a shell's current folder on macOS, where only system programs can tell it. As on Linux, the answer is
 * null whenever it isn't certain, and no error is thrown.
 */
import { stat } from 'node:fs/promises';
import { querySystem } from '../../process/system_query';
import type { CwdReader } from './cwd';

interface HostDirectory {
  device: bigint;
  inode: bigint;
  isDirectory: boolean;
}

/** The questions that a reader asks the system. On other platforms, tests answer them from a recording. */
export interface MacProcessSystem {
  readProcesses(signal: AbortSignal): Promise<string>;
  readDirectory(pid: number, signal: AbortSignal): Promise<string>;
  statDirectory(directory: string): Promise<HostDirectory>;
}

const QUERY_TIMEOUT_MS = 400;
const MAX_LISTING_BYTES = 1024 * 1024;
const MAX_RECORD_BYTES = 256 * 1024;
const MAX_DIRECTORY_BYTES = 32_768;
const CAPTURE_TIMEOUT_MS = 500;
/** Less than the 2000 ms after which a terminal gives up a read. */
const READ_TIMEOUT_MS = 1500;

const macSystem: MacProcessSystem = {
  readProcesses: (cancelled) =>
    querySystem('/bin/ps', ['-A', '-o', 'pid=,ppid=,pgid=,tpgid=,stat=,lstart='], {
      timeoutMs: QUERY_TIMEOUT_MS,
      maxBytes: MAX_LISTING_BYTES,
      cancelled,
    }),
  readDirectory: (pid, cancelled) =>
    querySystem('/usr/sbin/lsof', ['-nP', '-a', '-p', String(pid), '-d', 'cwd', '-F0nDit'], {
      timeoutMs: QUERY_TIMEOUT_MS,
      maxBytes: MAX_RECORD_BYTES,
      cancelled,
    }),
  async statDirectory(directory) {
    const found = await stat(directory, { bigint: true });
    return { device: found.dev, inode: found.ino, isDirectory: found.isDirectory() };
  },
};

/**
 * The identity of the process is noted right away; if that fails, the answer is always null. Calls during a
 * read share it, so that one reader never runs more than one set of programs.
 */
export function createMacLocalProcessCwdReader(
  pid: number,
  isAlive: () => boolean,
  system = macSystem,
): CwdReader {
  if (!Number.isSafeInteger(pid) || pid <= 1 || pid === process.pid || !isAlive()) return async () => null;

  const captured = withinLimit(CAPTURE_TIMEOUT_MS, async (signal) => {
    const start = startOfLeader(parseProcesses(await system.readProcesses(signal)), pid);
    return isAlive() ? start : null;
  });

  const read = async (signal: AbortSignal): Promise<string | null> => {
    const known = await captured.result;
    const proceed = () => isAlive() && !signal.aborted;
    /** Whether the process still is the shell that was started, and nothing runs in it. */
    const isIdleShell = async () => {
      if (!proceed()) return false;
      const processes = parseProcesses(await system.readProcesses(signal));
      return proceed() && startOfLeader(processes, pid) === known && holdsForeground(processes, pid);
    };
    if (known === null || !(await isIdleShell())) return null;
    const record = parseDirectory(await system.readDirectory(pid, signal), pid);
    if (!record || !proceed()) return null;
    const host = await system.statDirectory(record.directory);
    const same = host.isDirectory && host.device === record.device && host.inode === record.inode;
    return same && (await isIdleShell()) ? record.directory : null;
  };

  let current: Promise<string | null> | undefined;
  return () => {
    if (current) return current;
    const { result, ended } = withinLimit(READ_TIMEOUT_MS, read);
    current = result;
    // If a disk hangs, the work ends later than the result is given, since looking at the folder can't be
    // canceled. Until then no other read begins.
    void ended.then(() => {
      current = undefined;
    });
    return result;
  };
}

/**
 * Gives null on any error, and at the time limit, which also cancels the work. `ended` settles when the work
 * itself has ended.
 */
function withinLimit<T>(milliseconds: number, work: (signal: AbortSignal) => Promise<T | null>) {
  const controller = new AbortController();
  const outcome = work(controller.signal).catch(() => null);
  const limit = new Promise<null>((resolve) => {
    const timer = setTimeout(() => {
      controller.abort();
      resolve(null);
    }, milliseconds);
    void outcome.then(() => clearTimeout(timer));
  });
  return { result: Promise.race([outcome, limit]), ended: outcome };
}

interface MacProcess {
  pid: number;
  parent: number;
  group: number;
  foreground: number;
  state: string;
  started: string;
}

const PROCESS_LINE = /^\s*(\d+)\s+(\d+)\s+(\d+)\s+(-?\d+)\s+(\S+)\s+(\S.*?)\s*$/;
const START_TIME = /^[A-Z][a-z]{2} [A-Z][a-z]{2}\s+\d{1,2} \d{2}:\d{2}:\d{2} \d{4}$/;

/** Null if any line has another form, since that line could be about a child of the shell. */
function parseProcesses(listing: string): MacProcess[] | null {
  if (listing.length > MAX_LISTING_BYTES) return null;
  const processes = new Map<number, MacProcess>();
  for (const line of listing.split('\n')) {
    if (line.trim() === '') continue;
    const [, ...fields] = PROCESS_LINE.exec(line) ?? [];
    const [pid = NaN, parent = NaN, group = NaN, foreground = NaN] = fields.slice(0, 4).map(Number);
    const [state, started] = fields.slice(4);
    if (![pid, parent, group, foreground].every(Number.isSafeInteger) || processes.has(pid)) return null;
    if (!state || !started || !START_TIME.test(started)) return null;
    processes.set(pid, { pid, parent, group, foreground, state, started });
  }
  return [...processes.values()];
}

function startOfLeader(processes: MacProcess[] | null, pid: number): string | null {
  const shell = processes?.find((process) => process.pid === pid);
  return shell && shell.group === pid && !/^[ZXx]/.test(shell.state) ? shell.started : null;
}

/**
 * Whether the shell has a child of any kind, which may be about to change the shell's folder, or has one of
 * its own.
 */
function holdsForeground(processes: MacProcess[] | null, pid: number): boolean {
  const shell = processes?.find((process) => process.pid === pid);
  return shell?.foreground === pid && !processes?.some((process) => process.parent === pid);
}

interface DirectoryRecord {
  directory: string;
  device: bigint;
  inode: bigint;
}

/** Reads the one record of lsof's field output, whose fields end with NUL: p, f, t, D, i and n. */
function parseDirectory(record: string, pid: number): DirectoryRecord | null {
  if (record.length > MAX_RECORD_BYTES || !record.endsWith('\0\n')) return null;
  const fields = new Map<string, string>();
  for (const piece of record.split('\0')) {
    const field = piece.replace(/^\n/, '');
    if (field === '') continue;
    const name = field.charAt(0);
    if (!'pftDin'.includes(name) || fields.has(name)) return null;
    fields.set(name, field.slice(1));
  }
  const [device = '', inode = ''] = [fields.get('D'), fields.get('i')];
  const ofShell = fields.get('p') === String(pid) && fields.get('f') === 'cwd' && fields.get('t') === 'DIR';
  if (!ofShell || !/^0x[\da-f]+$/i.test(device) || !/^\d+$/.test(inode)) return null;
  const directory = decodeDirectory(fields.get('n') ?? '');
  return directory === null ? null : { directory, device: BigInt(device), inode: BigInt(inode) };
}

/** lsof writes a backslash twice, and every byte beyond printable ASCII as "\x" and two digits. */
function decodeDirectory(name: string): string | null {
  if (!/^(?:[ -[\]-~]|\\\\|\\x[\da-f]{2})+$/i.test(name)) return null;
  const plain = name.replace(/\\(?:\\|x(..))/g, (_, hex: string | undefined) =>
    hex === undefined ? '\\' : String.fromCharCode(Number.parseInt(hex, 16)),
  );
  const bytes = Buffer.from(plain, 'latin1');
  if (bytes.length > MAX_DIRECTORY_BYTES) return null;
  try {
    const directory = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
    // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it looks for
    return directory.startsWith('/') && !/[\0-\x1f\x7f]/.test(directory) ? directory : null;
  } catch {
    return null;
  }
}
