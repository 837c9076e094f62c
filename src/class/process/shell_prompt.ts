import { posix } from 'node:path';
import { isShellName } from './shell_names';

/** Shells whose line editor is always active while they wait for a command. */
const EDITS_LINES = /^(?:r?bash|vbash|zsh|fish|busybox)$/;
/** Matches `/proc/PID/syscall` while a process reads a single byte. */
const READS_ONE_BYTE = /^\d+ 0x\w+ 0x\w+ 0x1 /;

/** A shell in the foreground of its terminal. Values that can't be found out are empty. */
interface ForegroundShell {
  /** The process name and the program file. Both are needed, since `sh` may be any shell. */
  name: string;
  program: string;
  state: string;
  /** The output of `stty -a`. */
  modes: string;
  /**
   * The system call in which the shell waits, from `/proc/PID/syscall`. On some systems only root and the
   * user who has started the shell may read it.
   */
  call: string;
}

/** Whether the shell waits for a command, and isn't in a loop of its own builtins. */
export function isAtPrompt({ name, program, state, modes, call }: ForegroundShell): boolean {
  const file = posix.basename(program);
  const shell = isShellName(file) ? file : name;
  const words = new Set(modes.split(/\s+/));
  const knowsModes = words.has('icanon') || words.has('-icanon');
  // The builtin `read` of dash reads a line byte by byte, while commands are read by thousands of bytes.
  if (shell === 'dash' && READS_ONE_BYTE.test(call)) return false;
  // A shell without a line editor waits for a command in the same way as in its builtin `read`. So it only
  // counts as busy while it computes.
  if (!knowsModes || !EDITS_LINES.test(shell)) return state !== 'R';
  // A line editor draws each key itself, so the terminal doesn't. Most editors also tell Enter from Ctrl+J,
  // which a `read` of single keys doesn't.
  const tellsEnter = shell === 'busybox' || words.has('-icrnl') || words.has('inlcr');
  return words.has('-icanon') && words.has('-echo') && tellsEnter;
}
