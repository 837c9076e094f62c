import { homedir } from 'node:os';
import type { LocalDirectoryIntent } from '../../../../types/local_agent_session';
import { LocalProfileError } from '../../../local/checks';
import { sharedPathCalls } from '../../../local/shared_path_calls';
import type { LocalTerminalAgentContext } from '../../../local_terminal/session';
import { LocalAgentContextError } from '../../policy/local_errors';
import type { LocalAgentEnvironmentDto } from '../environment_catalogue';
import type { LocalExecutionIdentity } from '../environments';
import { hostPlatform, pathsOf } from '../host';
import { type NativeDirectory, prepareNativeDirectory } from '../working_folder';

/** Of a running terminal that belongs to the same document; throws for any other. */
export type TerminalReader = (terminalSessionId: string) => LocalTerminalAgentContext;

export interface StartingPlace {
  environment: LocalAgentEnvironmentDto;
  identity: LocalExecutionIdentity;
  readTerminal: TerminalReader;
  signal: AbortSignal;
  assertCurrent(): void;
}

/** The folder that the work in one environment is to begin in, as it is now. */
export async function findStartingFolder(
  intent: LocalDirectoryIntent,
  place: StartingPlace,
): Promise<NativeDirectory> {
  const { environment, signal, assertCurrent } = place;
  const asked = await pathOf(intent, place);
  if (!pathsOf(hostPlatform()).isAbsolute(asked)) throw invalidFolder();
  const { environmentKind, pathStyle } = environment;
  const snapshot = { environmentKind, pathStyle, initialCwd: asked };
  const folder = await prepareNativeDirectory({ snapshot, environment, signal, assertCurrent }, {});
  // The terminal may have gone elsewhere in the meantime.
  if ((await pathOf(intent, place)) !== asked) throw invalidFolder();
  return folder;
}

async function pathOf(intent: LocalDirectoryIntent, place: StartingPlace): Promise<string> {
  if (intent.source === 'explicit') return intent.path;
  if (intent.source === 'default') return homedir();
  const { executable, distribution, cwd } = readTerminal(intent.terminalSessionId, place);
  const { identity } = place;
  const [shell, expected] = await Promise.all([realPath(executable), realPath(identity.executable)]);
  if (shell !== expected || distribution !== identity.distribution) throw invalidFolder();
  return cwd ?? homedir();
}

function readTerminal(id: string, place: StartingPlace): LocalTerminalAgentContext {
  try {
    return place.readTerminal(id);
  } catch (error) {
    const isCallersFault = error instanceof LocalProfileError && error.code === 'LOCAL_CALLER_FORBIDDEN';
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

const invalidFolder = () => new LocalAgentContextError('LOCAL_AGENT_DIRECTORY_INVALID');
