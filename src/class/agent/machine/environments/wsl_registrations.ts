/** What Windows itself has written down about the distributions of this account. */

import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process';
import { win32 } from 'node:path';
import {
  annotateLocalTerminalError,
  type LocalTerminalDiagnosticContext,
} from '../../../../local/diagnostics';
import { LocalError } from '../../../../local/local_error';
import { hasExactKeys } from '../../../../rules/records';
import { runProcess } from '../../../process/run_process';
import { StartedProcesses } from '../../../process/started_processes';
import { systemProgramEnvironment } from '../../../windows_powershell';
import { QUERY_CODES } from '../../../wsl/query';
import { powerShellArguments } from '../commands/powershell';
import { LocalAgentEnvironmentError, unavailable } from './environment_errors';
import { setLocalAgentEnvironmentStage } from './environment_log';
import { isDistinct, isText } from './environment_records';

export interface WslRegistration {
  /** Changes when the distribution is installed anew, under whatever name. */
  registrationId: string;
  /**
   * Has no blanks at its ends, and is unique in a list even when case is ignored.
   */
  distribution: string;
  basePath: string;
}

interface RegistrationQuery {
  /** Path of the system's own PowerShell. */
  executable: string;
  /**
   * Becomes the working folder of PowerShell and the base of its environment.
   */
  systemRoot: string;
  timeoutMs?: number;
  spawn?: (program: string, args: string[], options: SpawnOptions) => ChildProcess;
}

const TIMEOUT_MS = 5000;
/**
 * Output beyond this ends the query with `LOCAL_AGENT_LIMIT_EXCEEDED`.
 */
const MAX_OUTPUT_BYTES = 256 * 1024;
/**
 * Checked twice: the script counts all subkeys, even those whose name isn't a GUID, and the parser
 * counts the entries it receives. 256 pass, 257 fail.
 */
const MAX_REGISTRATIONS = 256;
const MAX_NAME_LENGTH = 256;
const MAX_PATH_LENGTH = 32_768;
const STAGE = { stage: 'agent-wsl-registry', shell: 'powershell' } as const;

/**
 * The script only reads. The name of a distribution's entry is a GUID; other entries of the same key have
 * other names.
 */
export const REGISTRATION_SCRIPT = `$ErrorActionPreference = 'Stop'
$entries = @()
$key = [Microsoft.Win32.Registry]::CurrentUser.OpenSubKey('Software\\Microsoft\\Windows\\CurrentVersion\\Lxss', $false)
if ($key) {
  $names = $key.GetSubKeyNames()
  if ($names.Length -gt ${MAX_REGISTRATIONS}) { throw 'Too many entries' }
  $entries = @(foreach ($name in $names) {
    $id = [guid]::Empty
    if ([guid]::TryParse($name, [ref]$id)) {
      $entry = $key.OpenSubKey($name, $false)
      @{
        registrationId = $id.ToString()
        distribution = $entry.GetValue('DistributionName')
        basePath = $entry.GetValue('BasePath')
      }
      $entry.Close()
    }
  })
  $key.Close()
}
[Console]::Out.Write((ConvertTo-Json -Compress -InputObject $entries))`;

/** Settles when the process of the query has ended, so that processes can't pile up. */
export async function queryLocalEnvironmentWslRegistrations(
  { executable, systemRoot, timeoutMs = TIMEOUT_MS, spawn: start = spawn }: RegistrationQuery,
  signal: AbortSignal,
): Promise<WslRegistration[]> {
  // A caller that has already given up starts no process.
  signal.throwIfAborted();
  setLocalAgentEnvironmentStage(signal, STAGE);
  const processes = new StartedProcesses();
  // The child is added to `processes` in the same step that starts it, so the `finally` block
  // below can wait for it however the query ends.
  const launch = () =>
    processes.add(
      start(executable, powerShellArguments(REGISTRATION_SCRIPT), {
        cwd: systemRoot,
        env: systemProgramEnvironment(systemRoot),
        shell: false,
        windowsHide: true,
        stdio: ['ignore', 'pipe', 'pipe'],
      }),
    );
  const limits = { ...STAGE, timeoutMs, maxBytes: MAX_OUTPUT_BYTES, codes: QUERY_CODES };
  // Filled before the output is judged, so a refused answer still carries details such as its exit
  // code. Stays empty when `runProcess` itself throws.
  let diagnostics: LocalTerminalDiagnosticContext = {};
  try {
    const output = await runProcess(launch, signal, limits);
    diagnostics = output.diagnostics;
    // Exit code 0 isn't enough: `[]` with a warning beside it would otherwise pass for a machine
    // without distributions.
    if (output.code !== 0 || output.stderr.length > 0) throw unavailable();
    // Without `fatal`, invalid bytes would turn into replacement characters and silently alter a
    // name or path.
    const text = new TextDecoder('utf-8', { fatal: true }).decode(output.stdout);
    return parseLocalEnvironmentWslRegistrations(JSON.parse(text));
  } catch (error) {
    // An abort by the caller comes first: whatever error it caused in the process must not be
    // reported as a fault of the system.
    signal.throwIfAborted();
    throw annotateLocalTerminalError(queryFailure(error), diagnostics);
  } finally {
    // Holds back the result or the error until the process is over, also after a timeout.
    await processes.ended();
  }
}

/**
 * Keeps the parser's own errors as they are and gives timeout and flood their own codes. Anything
 * else, such as invalid JSON, counts as unavailable.
 */
function queryFailure(error: unknown): LocalAgentEnvironmentError {
  if (error instanceof LocalAgentEnvironmentError) return error;
  const code = error instanceof LocalError ? error.code : undefined;
  if (code === QUERY_CODES.timeout)
    return new LocalAgentEnvironmentError('LOCAL_AGENT_TIMED_OUT', { cause: error });
  if (code === QUERY_CODES.flood)
    return new LocalAgentEnvironmentError('LOCAL_AGENT_LIMIT_EXCEEDED', { cause: error });
  return unavailable(error);
}

/** Reads all registrations or fails, because a part would pass for all. */
export function parseLocalEnvironmentWslRegistrations(value: unknown): WslRegistration[] {
  // An empty array is a valid answer and means that no distribution is registered; the script
  // writes one when the registry key doesn't exist.
  if (!Array.isArray(value) || value.length > MAX_REGISTRATIONS) throw unavailable();
  const registrations = value.map(parseRegistration);
  // Only the comparison ignores case: `Ubuntu` and `UBUNTU` clash, but the returned names keep
  // their spelling. The ids are already in lower case here.
  const names = registrations.map(({ distribution }) => distribution.toLowerCase());
  const ids = registrations.map(({ registrationId }) => registrationId);
  if (!isDistinct(names) || !isDistinct(ids)) throw unavailable();
  return registrations;
}

/**
 * Accepts the bare form that `$id.ToString()` writes in the script, and refuses a GUID in braces.
 */
const GUID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

function parseRegistration(value: unknown): WslRegistration {
  if (!hasExactKeys(value, ['registrationId', 'distribution', 'basePath'])) throw unavailable();
  const { registrationId, distribution, basePath } = value;
  if (typeof registrationId !== 'string' || !GUID.test(registrationId)) throw unavailable();
  // A value missing in the registry arrives as null and is refused here.
  if (!isText(distribution, MAX_NAME_LENGTH) || distribution !== distribution.trim()) throw unavailable();
  if (!isText(basePath, MAX_PATH_LENGTH) || !win32.isAbsolute(basePath)) throw unavailable();
  return { registrationId: registrationId.toLowerCase(), distribution, basePath };
}
