/*
 * Tells which queries the machine can answer by looking for the programs behind them.
 * `probeNativeSystemCapabilities` guards the search with a time limit and the caller's signal and
 * gives its errors their codes. `findCapabilities` starts from two entries that need no program
 * and adds the others as their programs are found. The host comes in as a parameter, so the search
 * can run over a described machine as well as over the real one.
 */
import { win32 } from 'node:path';
import { withDeadline } from '../../../../local/deadline';
import { type HostPlatform, hostPlatform } from '../../../../local/host';
import { isLate } from '../../../../local/local_error';
import { checkLocalProfilePath, type LocalPathFileSystem } from '../../../../local/path_check';
import { sharedPathCalls } from '../../../../local/shared_path_calls';
import type { AgentCapability } from '../../../../rules/agent_capabilities';
import { resolveWindowsPowerShellLocation } from '../../../windows_powershell';
import { LocalAgentContextError } from '../../policy/local_errors';
import { resolveNativeExecutable } from '../commands/program_lookup';
import { PORT_PROGRAMS, PROCESS_PROGRAM } from './programs';

/** Time limit for the whole search, during which the person waits for the list of shells. */
const PROBE_MS = 5000;
/** The module with which the system's PowerShell lists processes and ports. */
const QUERY_MODULE = 'Modules\\CimCmdlets\\CimCmdlets.psd1';

export interface ProbedHost {
  platform: HostPlatform | undefined;
  systemRoot: string | undefined;
  files: LocalPathFileSystem;
}

/**
 * A function, so that the environment is read at each probe and not once on loading.
 */
const thisHost = (): ProbedHost => ({
  platform: hostPlatform(),
  systemRoot: process.env.SystemRoot ?? process.env.WINDIR,
  files: sharedPathCalls,
});

/**
 * Finds out which queries about this machine can be answered. It only looks for the programs, and starts
 * none.
 */
export async function probeNativeSystemCapabilities(
  platform: HostPlatform,
  assertCurrent: () => void,
  signal: AbortSignal,
  host = thisHost(),
): Promise<AgentCapability[]> {
  assertCurrent();
  if (signal.aborted) throw new LocalAgentContextError('LOCAL_AGENT_CANCELLED');
  // Paths of this machine say nothing about another system, so the answer is empty and even the
  // two basic entries are left out.
  if (platform !== host.platform) return [];
  try {
    return await withDeadline(signal, PROBE_MS, (within) => findCapabilities(assertCurrent, within, host));
  } catch (error) {
    // Asked before the time limit, so a caller who has gone gets the code for cancelling even if
    // the time ran out as well.
    if (signal.aborted) throw new LocalAgentContextError('LOCAL_AGENT_CANCELLED');
    throw isLate(error) ? new LocalAgentContextError('LOCAL_AGENT_TIMED_OUT') : error;
  }
}

async function findCapabilities(
  assertCurrent: () => void,
  signal: AbortSignal,
  { platform, systemRoot, files }: ProbedHost,
): Promise<AgentCapability[]> {
  // The given path takes the place of the process's own `PATH`, so a program of the same name in
  // some other folder doesn't count.
  const has = async (name: string, path: string) =>
    (await resolveNativeExecutable([name], { PATH: path }, assertCurrent, { signal, platform, files })) !==
    null;
  const capabilities: AgentCapability[] = ['system.snapshot', 'command.lookup'];
  if (platform === 'windows') {
    const location = resolveWindowsPowerShellLocation(systemRoot);
    const folder = location && win32.dirname(location.executablePath);
    // Without PowerShell the module is of no use, so it isn't looked for.
    if (!folder || !(await has('powershell', folder))) return capabilities;
    // A rejection of any kind counts as no module, which leaves the basic entries standing instead
    // of failing the probe.
    const canRead = await checkLocalProfilePath(
      win32.join(folder, QUERY_MODULE),
      'file',
      'win32',
      signal,
      files,
    ).then(Boolean, () => false);
    // The check above isn't given `assertCurrent`, so it is asked here, before an answer is given.
    assertCurrent();
    return canRead ? [...capabilities, 'process.list', 'network.ports'] : capabilities;
  }
  if (await has(PROCESS_PROGRAM.name, PROCESS_PROGRAM.path)) capabilities.push('process.list');
  // The two programs are looked for independently: with `ss` but no `ps`, Linux still gets
  // `network.ports`.
  const ports = platform && PORT_PROGRAMS[platform];
  if (ports && (await has(ports.name, ports.path))) capabilities.push('network.ports');
  return capabilities;
}
