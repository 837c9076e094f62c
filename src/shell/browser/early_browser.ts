import {
  closeSync,
  constants,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  writeFileSync,
} from 'node:fs';
import { Socket } from 'node:net';
import { join } from 'node:path';
import type { Duplex } from 'node:stream';

/** Prefix of the files in the profile by which one start of the program prepares the next. */
export const EARLY = 'start-';
/** The file descriptors on which the launcher leaves this program its ends of the browser's pipe. */
const OUTPUT = 5;
const INPUT = 6;

export interface EarlyBrowser {
  pid: number;
  output: Duplex;
  input: Duplex;
}

/**
 * Writes down the command that starts the browser, for the next start of the program. The browser takes
 * longer to start than everything else, so the launcher, `bin/kv-term`, starts it before Node. It takes the
 * file away first, so that of two launchers only one starts a browser.
 */
export function leaveWordForNextStart(profile: string, command: string): void {
  if (process.platform !== 'linux') return;
  const draft = join(profile, `${EARLY}new`);
  try {
    writeFileSync(draft, command);
    renameSync(draft, join(profile, `${EARLY}next`));
  } catch {
    // Without the file, the next start begins with Node and takes a little longer.
  }
}

/**
 * The browser that the launcher has started, if it was started by the same command that would be used now.
 * Otherwise it is ended.
 */
export function takeEarlyBrowser(profile: string, command: string): EarlyBrowser | null {
  const pid = takeNumber();
  if (!pid) return null;
  const output = new Socket({ fd: OUTPUT, readable: false, writable: true });
  const input = new Socket({ fd: INPUT, readable: true, writable: false });
  // The file has this process's id, since the launcher has become this process.
  if (readText(join(profile, `${EARLY}${process.pid}`)) === command) return { pid, output, input };
  // The command differs after an update, or when the person has chosen another look.
  endAtOnce(pid);
  for (const end of [output, input]) end.on('error', () => {}).destroy();
  return null;
}

/**
 * Ends the browser that the launcher has started. To be called before the program ends without a window, and
 * before a message box, which the browser's window would cover.
 */
export function dropEarlyBrowser(): void {
  const pid = takeNumber();
  if (pid) endAtOnce(pid);
}

/**
 * Whether another launcher has started a browser on this profile. That happens when two programs start at
 * once and each gets a part of what it needs, or when a program was killed right after its start. Such a
 * browser ends soon, but until then the profile isn't free, even if its lock isn't there yet.
 */
export function isStartedElsewhere(profile: string): boolean {
  return readdirSync(profile).some((name) => /^start-\d+-to$/.test(name) && isRead(join(profile, name)));
}

function isRead(pipe: string): boolean {
  try {
    closeSync(openSync(pipe, constants.O_WRONLY | constants.O_NONBLOCK));
    return true;
  } catch {
    return false;
  }
}

/**
 * Reads the browser's process id, and removes it from the environment: only the first window uses that
 * browser, and no child process has to do with it.
 */
function takeNumber(): number {
  const pid = Number(process.env.KV_EARLY_BROWSER);
  delete process.env.KV_EARLY_BROWSER;
  return pid;
}

export function endAtOnce(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL');
  } catch {
    // The process has already ended.
  }
}

function readText(path: string): string | null {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return null;
  }
}
