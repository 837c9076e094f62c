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

/** Begins the names of all files in the profile by which one start and the next deal with each other. */
export const EARLY = 'start-';
/** Where the launcher leaves the program its ends of the browser's pipe. */
const OUTPUT = 5;
const INPUT = 6;

export interface EarlyBrowser {
  pid: number;
  output: Duplex;
  input: Duplex;
}

/**
 * The browser takes longer to start than everything else. So a run that ends in order leaves word of how to start
 * it, and the launcher, `bin/kv-term`, does so ahead of Node. Whoever takes the word away is the only one to.
 */
export function leaveWordForNextStart(profile: string, command: string): void {
  if (process.platform !== 'linux') return;
  const draft = join(profile, `${EARLY}new`);
  try {
    writeFileSync(draft, command);
    renameSync(draft, join(profile, `${EARLY}next`));
  } catch {
    // The next start begins with Node, and takes a little longer.
  }
}

/** The browser that the launcher has started, if it is the one that this command would start now. */
export function takeEarlyBrowser(profile: string, command: string): EarlyBrowser | null {
  const pid = takeNumber();
  if (!pid) return null;
  const output = new Socket({ fd: OUTPUT, readable: false, writable: true });
  const input = new Socket({ fd: INPUT, readable: true, writable: false });
  // The launcher has become this process.
  if (readText(join(profile, `${EARLY}${process.pid}`)) === command) return { pid, output, input };
  // A newer program has other wishes, or the person another look.
  endAtOnce(pid);
  for (const end of [output, input]) end.on('error', () => {}).destroy();
  return null;
}

/** Before an end without a window, and ahead of a box that its window would cover. */
export function dropEarlyBrowser(): void {
  const pid = takeNumber();
  if (pid) endAtOnce(pid);
}

/**
 * Of two starts at once, one may have taken the word and the other one the data folder; or the one with the word was
 * killed. That one's browser ends soon. Until then the profile isn't free, though the browser may not hold it yet.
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

/** Only the first window is opened by it, and no program that is started from here has one. */
function takeNumber(): number {
  const pid = Number(process.env.KV_EARLY_BROWSER);
  delete process.env.KV_EARLY_BROWSER;
  return pid;
}

export function endAtOnce(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL');
  } catch {
    // It has ended by itself.
  }
}

function readText(path: string): string | null {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return null;
  }
}
