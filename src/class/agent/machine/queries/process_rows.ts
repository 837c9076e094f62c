/*
 * Brings process lists of POSIX systems and Windows into the same rows, sorted by pid. Each parser
 * only splits its format; the shared functions then check every row and the list as a whole, and
 * one bad row refuses the entire output.
 */
import { CONTROL } from '../../../../local/checks';
import { redactAgentText } from '../../policy/redaction';
import { itemsOf, linesOf, malformed, requireCount } from './output';

export interface NativeProcessRow {
  pid: number;
  parentPid: number;
  /** Name of the program alone, because its arguments can hold passwords. */
  name: string;
  memoryBytes: number;
}

/**
 * A longer name refuses the output, while one above the next limit is merely cut.
 */
const MAX_NAME_READ = 4096;
const MAX_NAME_TOLD = 256;
/** The name comes last, since it can hold blanks. */
const POSIX_LINE = /^\s*(\d+)\s+(\d+)\s+(\d+)\s+(\S.*)$/s;

export function parseNativePosixProcesses(text: string): NativeProcessRow[] {
  return asProcesses(
    linesOf(text).map((line) => {
      // A line that doesn't match leaves all parts undefined, which requireCount refuses.
      const [, pid, parent, kibibytes, name] = POSIX_LINE.exec(line) ?? [];
      return asProcess(pid, parent, name?.trimEnd(), requireCount(kibibytes) * 1024);
    }),
  );
}

export function parseNativeWindowsProcesses(text: string): NativeProcessRow[] {
  return asProcesses(
    itemsOf(text).map((item) =>
      asProcess(item.ProcessId, item.ParentProcessId, item.Name, item.WorkingSetSize),
    ),
  );
}

function asProcess(pid: unknown, parent: unknown, name: unknown, bytes: unknown): NativeProcessRow {
  if (typeof name !== 'string' || name.length > MAX_NAME_READ || CONTROL.test(name)) throw malformed();
  // Without a separator both searches give -1, so the slice starts at 0.
  const baseName = name.slice(Math.max(name.lastIndexOf('/'), name.lastIndexOf('\\')) + 1);
  if (baseName === '') throw malformed();
  return {
    pid: requireCount(pid),
    parentPid: requireCount(parent),
    name: redactAgentText(baseName).slice(0, MAX_NAME_TOLD),
    memoryBytes: requireCount(bytes),
  };
}

function asProcesses(rows: NativeProcessRow[]): NativeProcessRow[] {
  // A repeated pid makes the set smaller than the list.
  if (new Set(rows.map(({ pid }) => pid)).size < rows.length) throw malformed();
  return rows.sort((a, b) => a.pid - b.pid);
}
