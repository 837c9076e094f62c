import { homedir } from 'node:os';
import { hostPlatform, pathsOf } from '../../../../local/host';
import { LocalError } from '../../../../local/local_error';
import { sharedPathCalls } from '../../../../local/shared_path_calls';
import type { LocalDirectoryIntent } from '../../../../types/local_agent_session';
import type { LocalTerminalAgentContext } from '../../../local_terminal/session';
import type { LocalAgentEnvironmentDto, WslCallTarget } from '../calls/call_context';
import { invalidFolder, type NativeDirectory, prepareNativeDirectory } from '../calls/working_folder';
import type { LocalExecutionIdentity } from '../environments/environments';
import { findWslDirectory } from '../wsl/directory';

/** Reads a running terminal of the same page document. Throws for any other terminal. */
type TerminalReader = (terminalSessionId: string) => LocalTerminalAgentContext;

export interface StartingPlace {
  environment: LocalAgentEnvironmentDto;
  identity: LocalExecutionIdentity;
  /** Only set for a WSL distribution. */
  wsl: WslCallTarget | undefined;
  readTerminal: TerminalReader;
  signal: AbortSignal;
  assertCurrent(): void;
}

/** The folder that the work in one environment is to begin in, as it is now. */
export async function findStartingFolder(
  intent: LocalDirectoryIntent,
  place: StartingPlace,
): Promise<NativeDirectory> {
  const asked = await pathOf(intent, place);
  const folder = await findFolder(asked, place);
  // The terminal may have gone elsewhere in the meantime.
  if ((await pathOf(intent, place)) !== asked) throw invalidFolder();
  return folder;
}

async function findFolder(path: string | null, place: StartingPlace): Promise<NativeDirectory> {
  const { environment, identity, wsl, signal, assertCurrent } = place;
  const { environmentKind, pathStyle } = environment;
  if (wsl) return findWslDirectory({ executable: identity.executable, wsl, signal, assertCurrent }, { path });
  const initialCwd = path ?? homedir();
  if (!pathsOf(hostPlatform()).isAbsolute(initialCwd)) throw invalidFolder();
  const snapshot = { environmentKind, pathStyle, initialCwd };
  return prepareNativeDirectory({ snapshot, environment, signal, assertCurrent }, {});
}

/** The path that the person's choice means; null for the home folder. */
async function pathOf(intent: LocalDirectoryIntent, place: StartingPlace): Promise<string | null> {
  if (intent.source === 'explicit') return intent.path;
  if (intent.source === 'default') return null;
  const { executable, distribution, cwd } = readTerminal(intent.terminalSessionId, place);
  const { identity } = place;
  const [shell, expected] = await Promise.all([realPath(executable), realPath(identity.executable)]);
  if (shell !== expected || distribution !== identity.distribution) throw invalidFolder();
  return cwd;
}

function readTerminal(id: string, place: StartingPlace): LocalTerminalAgentContext {
  try {
    return place.readTerminal(id);
  } catch (error) {
    const isCallersFault = error instanceof LocalError && error.code === 'LOCAL_CALLER_FORBIDDEN';
    throw isCallersFault ? error : invalidFolder();
  }
}

async function realPath(path: string): Promise<string> {
  try {
    return await sharedPathCalls.realpath(path);
  } catch {
    throw invalidFolder();
  }
}
