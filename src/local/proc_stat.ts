import { readFileSync, readlinkSync } from 'node:fs';

/** One line of the kernel about a process, as far as terminals need it. */
export interface ProcessStat {
  name: string;
  state: string;
  parent: string;
  session: string;
  /** The process group that holds the terminal now. */
  foreground: string;
  /** Clock ticks since boot: no change of the clock touches it. */
  startTicks: string;
}

const MAX_LENGTH = 8192;

/** Null for text of another form, or of another process. */
export function parseProcessStat(text: string, pid: number): ProcessStat | null {
  // The name may hold blanks and brackets itself, so the fields begin after the last one.
  const end = text.lastIndexOf(')');
  if (end < 0 || text.length > MAX_LENGTH || !text.startsWith(`${pid} (`)) return null;
  const fields = text
    .slice(end + 1)
    .trim()
    .split(/\s+/);
  const [state, parent, , session, , foreground] = fields;
  const startTicks = fields[19];
  if (!state || !parent || !session || !foreground || !startTicks || !/^\d+$/.test(startTicks)) return null;
  const name = text.slice(text.indexOf('(') + 1, end);
  return { name, state, parent, session, foreground, startTicks };
}

/** Null when the process has gone. */
export function readProcessStat(pid: number): ProcessStat | null {
  try {
    return parseProcessStat(readFileSync(`/proc/${pid}/stat`, 'utf8'), pid);
  } catch {
    return null;
  }
}

/**
 * The file of a process's program, and the system call that it waits in; empty where the system doesn't tell.
 */
export function readWaiting(pid: number): { program: string; call: string } {
  const attempt = (read: () => string) => {
    try {
      return read();
    } catch {
      return '';
    }
  };
  return {
    program: attempt(() => readlinkSync(`/proc/${pid}/exe`)),
    call: attempt(() => readFileSync(`/proc/${pid}/syscall`, 'utf8')),
  };
}
