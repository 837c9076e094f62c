import { lstatSync } from 'node:fs';
import { homedir } from 'node:os';
import { sha256 } from '../../../../common/digest';
import { CONTROL } from '../../../../local/checks';
import { withDeadline } from '../../../../local/deadline';
import { hostPlatform, pathsOf } from '../../../../local/host';
import { isLate } from '../../../../local/local_error';
import { sharedPathCalls } from '../../../../local/shared_path_calls';
import { contextError } from '../../policy/local_errors';
import { isLocalAgentPath } from '../../policy/local_target';
import type { LocalNativeCallContext } from './call_context';

const LOOK_MS = 5000;
const MAX_PATH_LENGTH = 32_768;
/** Device paths, and paths that depend on the current folder of a drive. */
const WINDOWS_REFUSED = /^[\\/]{2}[?.][\\/]|^[a-z]:(?![\\/])/i;
/** Paths written for Windows. */
const POSIX_REFUSED = /\\|^[a-z]:/i;

export interface NativeDirectory {
  /** The real path, with all links resolved. */
  cwd: string;
  /** Changes when another folder takes the place of this one. */
  cwdIdentity: string;
  /**
   * Await this right before each `assertCurrent`, which would hold up the whole program on a drive that no
   * longer answers.
   */
  reach(signal: AbortSignal): Promise<void>;
  /** Throws once the call may no longer go on, or the folder is no longer the same. */
  assertCurrent(): void;
}

export interface NativeDirectoryRequest {
  /**
   * The folder that is asked for, perhaps relative to the one that the session began in, which is also the
   * default.
   */
  cwd?: string | undefined;
  /** The identity that an earlier preparation found. Preparing fails when the folder has another one now. */
  cwdIdentity?: unknown;
}

/** Finds the folder that a call works in, and binds the call to it. */
export type PrepareDirectory = (
  context: LocalNativeCallContext,
  request: NativeDirectoryRequest,
) => Promise<NativeDirectory>;

/** What has to be known to find a folder, for a call or for a session that is about to begin. */
interface FolderPlace extends Pick<LocalNativeCallContext, 'signal' | 'assertCurrent'> {
  snapshot: Pick<LocalNativeCallContext['snapshot'], 'environmentKind' | 'pathStyle' | 'initialCwd'>;
  environment: Pick<LocalNativeCallContext['environment'], 'environmentKind'>;
}

export async function prepareNativeDirectory(
  context: FolderPlace,
  request: NativeDirectoryRequest,
): Promise<NativeDirectory> {
  const { snapshot, environment, signal } = context;
  if (signal.aborted) throw contextError('LOCAL_AGENT_CANCELLED');
  if (snapshot.environmentKind !== 'native' || environment.environmentKind !== 'native')
    throw contextError('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
  if ((snapshot.pathStyle === 'windows') !== (hostPlatform() === 'windows'))
    throw contextError('LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE');

  const asked = request.cwd ?? snapshot.initialCwd;
  const refused = snapshot.pathStyle === 'windows' ? WINDOWS_REFUSED : POSIX_REFUSED;
  if (asked === '' || asked.length > MAX_PATH_LENGTH || CONTROL.test(asked) || refused.test(asked))
    throw invalidFolder();
  const path = pathsOf(hostPlatform()).resolve(snapshot.initialCwd, fromHome(asked));
  const cwd = await look(signal, () => sharedPathCalls.realpath(path));
  // An approval couldn't name such a path.
  if (!isLocalAgentPath(cwd, snapshot.pathStyle)) throw invalidFolder();

  const reach = async (caller: AbortSignal) => void (await look(caller, () => sharedPathCalls.stat(cwd)));
  await reach(signal);
  const cwdIdentity = identityOf(cwd);
  if (request.cwdIdentity !== undefined && request.cwdIdentity !== cwdIdentity) throw invalidFolder();
  const assertCurrent = () => {
    context.assertCurrent();
    if (identityOf(cwd) !== cwdIdentity) throw invalidFolder();
  };
  return { cwd, cwdIdentity, reach, assertCurrent };
}

/** Models write `~` for the home folder. */
export const fromHome = (path: string): string => path.replace(/^~(?=$|[\\/])/, homedir);

async function look<T>(signal: AbortSignal, ask: () => Promise<T>): Promise<T> {
  try {
    return await withDeadline(signal, LOOK_MS, ask);
  } catch (error) {
    if (signal.aborted) throw contextError('LOCAL_AGENT_CANCELLED');
    throw isLate(error) ? contextError('LOCAL_AGENT_TIMED_OUT') : invalidFolder();
  }
}

function identityOf(cwd: string): string {
  const entry = lstatSync(cwd, { bigint: true, throwIfNoEntry: false });
  if (!entry?.isDirectory()) throw invalidFolder();
  const identity = JSON.stringify([cwd, String(entry.dev), String(entry.ino)]);
  return sha256(identity);
}
export const invalidFolder = () => contextError('LOCAL_AGENT_DIRECTORY_INVALID');
