/**
 * The shells of this machine that the agent may work in: system files in a few fixed places, told apart by
 * what the file system knows of them. None of them is run or read.
 */

import { type BigIntStats, realpathSync, statSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { sha256 } from '../../../../common/digest';
import { withDeadline } from '../../../../local/deadline';
import { isLate, LocalError } from '../../../../local/local_error';
import { isLocalFilePathWithin } from '../../../../local/path';
import { checkLocalProfilePath, type LocalPathFileSystem } from '../../../../local/path_check';
import { sharedPathCalls } from '../../../../local/shared_path_calls';
import type { LocalExecutionSnapshot } from '../../../../types/local_agent_session';
import type { LocalPlatform } from '../../../../types/local_profile';
import { platformCandidates } from '../../../local_terminal/profiles/shell_candidates';
import { LocalAgentEnvironmentError, unavailable } from './environment_errors';
import { setLocalAgentEnvironmentStage } from './environment_log';
import { type LocalAgentEnvironmentObservation, nativeShellIdentity } from './environment_records';

type ShellFamily = LocalExecutionSnapshot['shellFamily'];

interface NativeShellCandidate {
  label: string;
  family: ShellFamily;
  executable: string;
  /** The real file must lie in the folder that this leads to. */
  trustedRoot: string;
}

/**
 * What the fingerprint is made of. The numbers are of type `bigint`, since a file's number can be too large
 * for others.
 */
type ShellFileStatus = Pick<BigIntStats, 'dev' | 'ino' | 'size' | 'mtimeNs' | 'ctimeNs' | 'mode' | 'isFile'>;

export interface ShellFileSystem extends LocalPathFileSystem {
  status(path: string): Promise<ShellFileStatus>;
  realpathNow(path: string): string;
  statusNow(path: string): ShellFileStatus;
}

/** Where shells are looked for. Only tests give more than the platform. */
export interface ShellMachine {
  platform: LocalPlatform;
  candidates?: () => NativeShellCandidate[];
  fileSystem?: ShellFileSystem;
  /** Time limit for each look at the disk. */
  pathTimeoutMs?: number;
}

export const PATH_TIMEOUT_MS = 1000;
const MAX_CANDIDATES = 32;

export const systemFiles: ShellFileSystem = {
  ...sharedPathCalls,
  status: (path) => stat(path, { bigint: true }),
  // Like `realpath`, this gives the letter case of the disk on Windows.
  realpathNow: (path) => realpathSync.native(path),
  statusNow: (path) => statSync(path, { bigint: true }),
};

/** A shell that isn't there is passed over. One that is there and can't be used fails the whole search. */
export async function discoverNativeShells(
  machine: ShellMachine,
  signal: AbortSignal,
): Promise<LocalAgentEnvironmentObservation[]> {
  setLocalAgentEnvironmentStage(signal, { stage: 'agent-shell-candidates' });
  const found: LocalAgentEnvironmentObservation[] = [];
  for (const candidate of candidatesOf(machine)) {
    const shell = shellKind(candidate.family);
    setLocalAgentEnvironmentStage(signal, { stage: 'agent-shell-check', shell });
    const observation = await observe(candidate, machine, signal);
    if (observation) found.push(observation);
  }
  return found;
}

/** Fails unless the shell is still the same file, in one of the places where shells are looked for. */
export async function verifyLocalAgentNativeEnvironment(
  known: LocalAgentEnvironmentObservation,
  machine: ShellMachine,
  signal: AbortSignal,
): Promise<void> {
  const { platform } = machine;
  const identity = nativeShellIdentity(known.executable, platform);
  const candidate = candidatesOf(machine).find(
    ({ executable, family }) =>
      family === known.shellFamily && nativeShellIdentity(executable, platform) === identity,
  );
  if (known.environmentKind !== 'native' || !candidate) throw unavailable();
  const fingerprint = await inspectShell(candidate, machine, signal).catch((error: unknown) => {
    signal.throwIfAborted();
    throw shellFailure(error);
  });
  if (fingerprint !== known.fingerprint) throw changed();
}

/** Checks the shell's file alone, and without a wait, so that nothing comes between the look and the use. */
export function assertNativeShell(
  { executable, shellFamily, fingerprint }: LocalAgentEnvironmentObservation,
  { fileSystem = systemFiles }: ShellMachine,
): void {
  let present: string | undefined;
  try {
    const real = fileSystem.realpathNow(executable);
    const status = fileSystem.statusNow(real);
    if (status.isFile()) present = localAgentShellFingerprint(real, status, shellFamily);
  } catch (error) {
    throw unavailable(error);
  }
  if (present !== fingerprint) throw changed();
}

/** `resolved` is the path that links lead to, and the numbers are those of the file there. */
export function localAgentShellFingerprint(
  resolved: string,
  { dev, ino, size, mtimeNs, ctimeNs, mode }: Omit<ShellFileStatus, 'isFile'>,
  family: string,
): string {
  const numbers = [dev, ino, size, mtimeNs, ctimeNs, mode].map(String);
  const text = JSON.stringify([resolved, ...numbers, family, 'local-agent-shell-v1']);
  return sha256(text);
}

/** What the error log calls a shell. */
export const shellKind = (family: ShellFamily) =>
  family === 'cmd' || family === 'powershell' ? family : 'posix';

function candidatesOf({ platform, candidates }: ShellMachine): NativeShellCandidate[] {
  const list = candidates?.() ?? fixedCandidates(platform);
  if (list.length > MAX_CANDIDATES) throw new LocalAgentEnvironmentError('LOCAL_AGENT_LIMIT_EXCEEDED');
  return list;
}

function fixedCandidates(platform: LocalPlatform): NativeShellCandidate[] {
  if (platform === 'win32') return windowsCandidates();
  const families =
    platform === 'darwin' ? (['zsh', 'bash', 'sh'] as const) : (['bash', 'zsh', 'sh'] as const);
  return families.map((family) => ({
    label: family,
    family,
    executable: `/bin/${family}`,
    trustedRoot: '/bin',
  }));
}

/** The same shells as terminals offer. */
function windowsCandidates(): NativeShellCandidate[] {
  const candidates = platformCandidates('win32').flatMap(({ name, shell, executable, trustedRoot }) =>
    (shell === 'powershell' || shell === 'cmd') && trustedRoot !== undefined
      ? [{ label: name, family: shell, executable, trustedRoot }]
      : [],
  );
  // Every Windows has `cmd`. When it is missing, the system's own folder isn't known.
  if (!candidates.some(({ family }) => family === 'cmd')) throw unavailable();
  return candidates;
}

async function observe(
  candidate: NativeShellCandidate,
  machine: ShellMachine,
  signal: AbortSignal,
): Promise<LocalAgentEnvironmentObservation | null> {
  const { family: shellFamily, label: shellLabel, executable } = candidate;
  try {
    const fingerprint = await inspectShell(candidate, machine, signal);
    const identity = nativeShellIdentity(executable, machine.platform);
    const shell = { shellFamily, shellLabel, executable, identity, fingerprint };
    return { environmentKind: 'native', distribution: null, ...shell };
  } catch (error) {
    signal.throwIfAborted();
    if (error instanceof LocalError && error.code === 'LOCAL_FILE_NOT_FOUND') return null;
    throw shellFailure(error);
  }
}

/**
 * Gives the fingerprint of a shell. Waits for all of its calls to the disk, even after a failure, so that
 * they can't pile up on a dead one.
 */
export async function inspectShell(
  { executable, trustedRoot, family }: NativeShellCandidate,
  { platform, fileSystem = systemFiles, pathTimeoutMs = PATH_TIMEOUT_MS }: ShellMachine,
  signal: AbortSignal,
): Promise<string> {
  const calls: Promise<unknown>[] = [];
  const kept = <T>(call: Promise<T>) => {
    calls.push(call);
    return call;
  };
  const files: LocalPathFileSystem = {
    realpath: (path) => kept(fileSystem.realpath(path)),
    stat: (path) => kept(fileSystem.stat(path)),
    access: (path, mode) => kept(fileSystem.access(path, mode)),
  };
  const check = (path: string, kind: 'executable' | 'directory') =>
    checkLocalProfilePath(path, kind, platform, signal, files, pathTimeoutMs);
  try {
    const real = await check(executable, 'executable');
    const realRoot = await check(trustedRoot, 'directory');
    // Systems other than Windows may keep the folder elsewhere, behind a link.
    const isMoved = platform === 'win32' && realRoot.toLowerCase() !== trustedRoot.toLowerCase();
    if (isMoved || !isLocalFilePathWithin(realRoot, real, platform)) throw unavailable();
    const status = await withDeadline(signal, pathTimeoutMs, () => kept(fileSystem.status(real)));
    if (!status.isFile()) throw unavailable();
    return localAgentShellFingerprint(real, status, family);
  } finally {
    await Promise.allSettled(calls);
  }
}

function shellFailure(error: unknown): LocalAgentEnvironmentError {
  if (error instanceof LocalAgentEnvironmentError) return error;
  return isLate(error)
    ? new LocalAgentEnvironmentError('LOCAL_AGENT_TIMED_OUT', { cause: error })
    : unavailable(error);
}

const changed = () => new LocalAgentEnvironmentError('LOCAL_AGENT_ENVIRONMENT_CHANGED');
