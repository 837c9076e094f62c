/**
 * Runs a command in a job of Windows, which no process that it starts can leave. Untested: this has never
 * run.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { win32 } from 'node:path';
import koffi from 'koffi';
import type { CommandRequest } from '../command/messages';
import type { ProcessKeeper } from '../command/run_command';
import { changed } from '../identity';
import { WindowsFolder } from './folder';
import { check } from './node';

const kernel = koffi.load('kernel32.dll');
const CreateJobObject = kernel.func(
  'intptr_t __stdcall CreateJobObjectW(void *security, const char16_t *name)',
);
const SetInformationJobObject = kernel.func(
  'int __stdcall SetInformationJobObject(intptr_t job, int kind, uint8_t *information, uint32_t size)',
);
const QueryInformationJobObject = kernel.func(
  'int __stdcall QueryInformationJobObject(intptr_t job, int kind, _Out_ uint8_t *information, uint32_t size, void *length)',
);
const AssignProcessToJobObject = kernel.func(
  'int __stdcall AssignProcessToJobObject(intptr_t job, intptr_t process)',
);
const OpenProcess = kernel.func('intptr_t __stdcall OpenProcess(uint32_t access, int inherit, uint32_t pid)');
const TerminateProcess = kernel.func('int __stdcall TerminateProcess(intptr_t process, uint32_t exitCode)');
const CloseHandle = kernel.func('int __stdcall CloseHandle(intptr_t handle)');

const THIS_PROCESS = -1;
const TO_TERMINATE = 1;
const EXIT_CODE = 125;

const LIMITS = { kind: 9, size: 144, flagsAt: 16, killAllWithLastHandle: 0x2000 };
const PROCESS_IDS = { kind: 3, countAt: 4, firstAt: 8, most: 32_768 };

let job: number | null = null;

export const jobKeeper: ProcessKeeper = {
  start({ executable, args, environment, folder: expected }) {
    job ??= enterJob();
    using folder = new WindowsFolder(expected.path);
    if (!folder.isIdentity(expected)) throw changed();
    const line = commandLineOf(executable, args);
    const command = spawn(executable, line ? ['/d', '/s', '/c', inUtf8(line, environment)] : args, {
      cwd: expected.path,
      env: environment,
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
      windowsVerbatimArguments: line !== null,
    });
    const { stdout, stderr } = command;
    return { command, stdout, stderr };
  },
  // All processes of the command end with this one, so nobody needs a list of them.
  list: () => [],
  running: () => [],
  left: (command) => (isRunning(command) && command.pid ? [command.pid] : []),
  endSome(command) {
    const others = processesIn(job ?? enterJob()).filter((pid) => pid !== process.pid);
    for (const pid of others) end(pid);
    return others.length > 0 || isRunning(command) ? others : null;
  },
};

/** What cmd.exe is to run; null for any other program. */
function commandLineOf(executable: string, args: readonly string[]): string | null {
  const [line, ...options] = args.toReversed();
  const isShell = win32.basename(executable).toLowerCase() === 'cmd.exe' && options.join() === '/c,/s,/d';
  return isShell && line !== undefined ? line : null;
}

/**
 * Makes the shell print UTF-8, and not the old code page. It takes the line as it stands, without the outer
 * quotes.
 */
function inUtf8(line: string, { SystemRoot = '' }: CommandRequest['environment']): string {
  return `"${win32.join(SystemRoot, 'System32', 'chcp.com')} 65001 >nul && ${line}"`;
}

function enterJob(): number {
  const created = Number(CreateJobObject(null, null));
  check(created);
  const limits = Buffer.alloc(LIMITS.size);
  limits.writeUInt32LE(LIMITS.killAllWithLastHandle, LIMITS.flagsAt);
  check(SetInformationJobObject(created, LIMITS.kind, limits, limits.length));
  check(AssignProcessToJobObject(created, THIS_PROCESS));
  return created;
}

function processesIn(job: number): number[] {
  const ids = Buffer.alloc(PROCESS_IDS.firstAt + PROCESS_IDS.most * 8);
  check(QueryInformationJobObject(job, PROCESS_IDS.kind, ids, ids.length, null));
  const count = ids.readUInt32LE(PROCESS_IDS.countAt);
  return Array.from({ length: count }, (_, index) =>
    Number(ids.readBigUInt64LE(PROCESS_IDS.firstAt + index * 8)),
  );
}

function end(pid: number): void {
  const process = Number(OpenProcess(TO_TERMINATE, 0, pid));
  // The process has gone already, or is another user's. Then it is waited for.
  if (process === 0) return;
  TerminateProcess(process, EXIT_CODE);
  CloseHandle(process);
}

const isRunning = ({ pid, exitCode, signalCode }: ChildProcess) =>
  pid !== undefined && exitCode === null && signalCode === null;
