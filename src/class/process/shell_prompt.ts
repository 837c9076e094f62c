import { posix } from 'node:path';
import { isShellName } from './shell_names';

/** Their line editor is always at work while they wait for a command. */
const EDITS_LINES = /^(?:r?bash|vbash|zsh|fish|busybox)$/;
/** In `/proc/PID/syscall`: one byte is asked for. */
const READS_ONE_BYTE = /^\d+ 0x\w+ 0x\w+ 0x1 /;

/** A shell that holds its terminal. Whatever nobody can say is empty. */
interface ForegroundShell {
  /** As the kernel calls it, and its program file: `sh` may be any shell. */
  name: string;
  program: string;
  state: string;
  /** What `stty -a` prints. */
  modes: string;
  /** What it waits in, from `/proc/PID/syscall`. Only root and who has started it may see that on some systems. */
  call: string;
}

/** Whether it waits for a command, and isn't in a loop of its own builtins. */
export function isAtPrompt({ name, program, state, modes, call }: ForegroundShell): boolean {
  const file = posix.basename(program);
  const shell = isShellName(file) ? file : name;
  const words = new Set(modes.split(/\s+/));
  const knowsModes = words.has('icanon') || words.has('-icanon');
  // Its `read` takes a line byte by byte; commands are asked for by thousands of them.
  if (shell === 'dash' && READS_ONE_BYTE.test(call)) return false;
  // A shell without an editor waits for a command as it waits in its `read`: at work is only one that computes.
  if (!knowsModes || !EDITS_LINES.test(shell)) return state !== 'R';
  // An editor draws each key itself. Most also tell Enter from Ctrl+J, which a `read` of single keys doesn't.
  const tellsEnter = shell === 'busybox' || words.has('-icrnl') || words.has('inlcr');
  return words.has('-icanon') && words.has('-echo') && tellsEnter;
}
