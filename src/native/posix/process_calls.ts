/** The system's calls about processes that Node doesn't offer. */
import koffi from 'koffi';
import { check } from './system_calls';

const isLinux = process.platform === 'linux';
const library = koffi.load(null);

const prctl = isLinux
  ? library.func('int prctl(int option, unsigned long value, unsigned long, unsigned long, unsigned long)')
  : null;
const waitid = library.func('int waitid(int kind, unsigned int id, _Out_ uint8_t *info, int options)');
const waitpid = library.func('int waitpid(int pid, void *status, int options)');
const pipe = isLinux
  ? library.func('int pipe2(int *ends, int flags)')
  : // On macOS, no process gets a file that it isn't given.
    library.func('int pipe(int *ends)');

const PR_SET_CHILD_SUBREAPER = 36;
const P_ALL = 0;
/** WEXITED, WNOHANG and WNOWAIT: look for an ended child without clearing it away. */
const LOOK_AT_ENDED = isLinux ? 4 | 1 | 0x1000000 : 4 | 1 | 0x20;
const NOT_WAITING = 1;
const CLOSE_ON_EXEC = 0x80000;
const INFO_SIZE = 128;
/** The number of this error is the same on all systems. */
const ECHILD = 10;

/** From now on, processes that come from this one and lose their parent become its children. */
export function takeOverOrphans(): void {
  check(prctl?.(PR_SET_CHILD_SUBREAPER, 1, 0, 0, 0) ?? -1);
}

/** Whether there are any children, including those that have ended and aren't cleared away yet. */
export function hasChildren(): boolean {
  const result = waitid(P_ALL, 0, Buffer.alloc(INFO_SIZE), LOOK_AT_ENDED);
  if (result < 0 && koffi.errno() === ECHILD) return false;
  check(result);
  return true;
}

/** Clears away a child that has ended. One that hasn't is left alone. */
export function clearAway(pid: number): void {
  waitpid(pid, null, NOT_WAITING);
}

/** Opens a real pipe. Node gives its children sockets, which can't be opened by way of `/dev/stderr`. */
export function openPipe(): { reading: number; writing: number } {
  const ends = new Int32Array(2);
  check(isLinux ? pipe(ends, CLOSE_ON_EXEC) : pipe(ends));
  const [reading = -1, writing = -1] = ends;
  return { reading, writing };
}
