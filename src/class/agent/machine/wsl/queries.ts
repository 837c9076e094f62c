/*
 * Answers system queries about a WSL distribution by running one Python program in it and
 * distrusting the shape of whatever comes back. A prepared query reads from a GuestSystem, whose
 * questions go through askSystem to runWslPython and return through dataOf, which unwraps the
 * answer or throws. Values are then checked one by one or handed to the parsers for process and
 * port rows. The probe takes the same way to the guest, but without a folder and with tighter
 * limits.
 */
import { CONTROL } from '../../../../local/checks';
import { hostPlatform } from '../../../../local/host';
import type { AgentCapability } from '../../../../rules/agent_capabilities';
import { isPlainRecord } from '../../../../rules/records';
import { LocalAgentContextError, localAgentContextErrorCode } from '../../policy/local_errors';
import type { LocalNativeCallContext, WslCallTarget } from '../calls/call_context';
import type { PreparedNativeOperation } from '../calls/prepared_operation';
import { NativeSystemQueryBudget, prepareSystemQuery } from '../queries/operation';
import { MAX_OUTPUT_BYTES, malformed, requireCount } from '../queries/output';
import { parseNativeLinuxPorts } from '../queries/port_rows';
import { parseNativePosixProcesses } from '../queries/process_rows';
import type { NativeSystemToolName } from '../queries/queries';
import type { SystemFacts, SystemSource } from '../queries/system_source';
import type { VersionedTool } from '../queries/tool_versions';
import { prepareWslDirectory, WSL_DIRECTORY_PYTHON } from './directory';
import systemProgram from './guest/system.py?raw';
import type { WslPythonOptions } from './python_request';
import { runWslPython } from './run_python';

/**
 * Both texts run as one script, with the directory code first, so that the system program can use
 * what it defines.
 */
const SYSTEM_PYTHON = `${WSL_DIRECTORY_PYTHON}\n${systemProgram}`;
const PROBE = { timeoutMs: 5000, maxOutputBytes: 4096 };
/** The output limit leaves room for what surrounds the output of a program. */
const QUERY = { timeoutMs: 10_000, maxOutputBytes: MAX_OUTPUT_BYTES + 64 * 1024 };
/**
 * Counted in UTF-16 units. It applies to the short facts, not to the output of programs.
 */
const MAX_TEXT_LENGTH = 256;

/** Queries in distributions have a budget of their own, apart from those on this machine. */
const budget = new NativeSystemQueryBudget();

/** Preparing a query changes nothing in the distribution, so it can be repeated or abandoned. */
export async function prepareWslSystemOperation(
  context: LocalNativeCallContext,
  toolName: NativeSystemToolName,
  request: unknown,
  host = hostPlatform(),
): Promise<PreparedNativeOperation> {
  const { executable } = context;
  // Checked before anything is prepared, so a call for another host or distribution never gets as
  // far as its folder.
  const { distribution, guestIdentity: expectedIdentity } = requireGuest(context, host);
  return prepareSystemQuery(context, toolName, request, {
    budget,
    prepareDirectory: prepareWslDirectory,
    // The signal and the session check belong to this execution, not to the preparation, which may
    // be long past.
    async read(query, { cwd, cwdIdentity }, { signal, assertSession, follow }) {
      const guest = { executable, distribution, expectedIdentity, signal, assertCurrent: assertSession };
      // Every question carries the folder and the identity it had when prepared, so the guest can
      // refuse a folder that was replaced in the meantime.
      const ask: AskGuest = async (operation, fields) =>
        dataOf(await follow(askSystem(guest, { operation, cwd, cwdIdentity, ...fields }, QUERY)));
      const data = await query.read(new GuestSystem(ask));
      // The session may have ended while the last answer was being read, and then its data must
      // not be handed out.
      assertSession();
      return data;
    },
  });
}

/** Finds out which queries a running distribution can answer. */
export async function probeWslSystemCapabilities(
  executable: string,
  distribution: string,
  expectedIdentity: string,
  assertCurrent: () => void,
  signal: AbortSignal,
  host = hostPlatform(),
): Promise<AgentCapability[]> {
  const check = () => {
    assertCurrent();
    if (signal.aborted) throw new LocalAgentContextError('LOCAL_AGENT_CANCELLED');
  };
  // Comes before the host check, so a cancelled or outdated call throws even where the answer
  // would be an empty list.
  check();
  if (host !== 'windows') return [];
  const guest = { executable, distribution, expectedIdentity, signal, assertCurrent };
  const { process, ports } = dataOf(await askSystem(guest, { operation: 'probe' }, PROBE));
  // The probe takes time, so its answer counts only if the caller still wants it.
  check();
  // A missing flag is a malformed answer and not a no.
  if (typeof process !== 'boolean' || typeof ports !== 'boolean') throw malformed();
  // The first two need no flag. For example, process true and ports false give system.snapshot,
  // command.lookup and process.list.
  return [
    ...(['system.snapshot', 'command.lookup'] as const),
    ...(process ? (['process.list'] as const) : []),
    ...(ports ? (['network.ports'] as const) : []),
  ];
}

type Guest = Omit<WslPythonOptions, 'script' | 'input'>;
type AskGuest = (operation: NativeSystemToolName, fields?: object) => Promise<Record<string, unknown>>;

/**
 * The limits are spread after the guest, so they replace any that it brings along.
 */
const askSystem = (guest: Guest, input: object, limits: typeof QUERY) =>
  runWslPython({ ...guest, ...limits, script: SYSTEM_PYTHON, input });

/** Answers queries about a distribution with a program of ours that runs in it. */
class GuestSystem implements SystemSource {
  constructor(private readonly ask: AskGuest) {}

  async readFacts(): Promise<SystemFacts> {
    const facts = await this.ask('native_system_info');
    const { cpuCount, totalMemoryBytes, freeMemoryBytes, uptimeSeconds } = facts;
    if (facts.platform !== 'linux') throw malformed();
    const read = {
      platform: facts.platform,
      architecture: requireText(facts.architecture),
      release: requireText(facts.release),
      cpuCount: requireCount(cpuCount),
      totalMemoryBytes: requireCount(totalMemoryBytes),
      freeMemoryBytes: requireCount(freeMemoryBytes),
      uptimeSeconds: requireCount(uptimeSeconds),
    };
    // Each count may be valid by itself and still be impossible together with the others, such as
    // 8 GiB free of 4 GiB in total.
    if (read.cpuCount === 0 || read.freeMemoryBytes > read.totalMemoryBytes) throw malformed();
    return read;
  }

  /**
   * Gives one output per tool, in the order asked. Null is passed on when the guest has no output
   * for a tool.
   */
  async readVersions(tools: readonly VersionedTool[]): Promise<(string | null)[]> {
    const { items } = await this.ask('native_tool_versions', { tools });
    // Items are matched by position, so for two tools both a third item and two swapped ones are
    // refused.
    if (!Array.isArray(items) || items.length !== tools.length) throw malformed();
    return tools.map((tool, index) => {
      const item: unknown = items[index];
      if (!isPlainRecord(item) || item.tool !== tool) throw malformed();
      const { output } = item;
      if (typeof output !== 'string' && output !== null) throw malformed();
      return output;
    });
  }

  async readProcesses() {
    return parseNativePosixProcesses(await this.list('native_process_list'));
  }

  async readPorts() {
    return parseNativeLinuxPorts(await this.list('native_port_list'));
  }

  /**
   * The guest sends the listing as plain text, and the parsers on this side make rows of it. An
   * empty text is let through to them.
   */
  private async list(operation: NativeSystemToolName): Promise<string> {
    const { output } = await this.ask(operation);
    if (typeof output !== 'string') throw malformed();
    return output;
  }
}

/**
 * The distribution of a call. Fails unless the host is Windows and all parts of the call name the same
 * distribution.
 */
function requireGuest(context: LocalNativeCallContext, host = hostPlatform()): WslCallTarget {
  const { wsl, environment, snapshot } = context;
  const isGuest = [environment, snapshot].every(
    ({ environmentKind, platform, pathStyle, distribution }) =>
      environmentKind === 'wsl' &&
      platform === 'linux' &&
      pathStyle === 'posix' &&
      distribution === wsl?.distribution,
  );
  // The check of wsl itself is needed: without it, two records that lack a distribution would
  // match its undefined name.
  if (!wsl || !isGuest || host !== 'windows' || environment.hostPlatform !== host) throw malformed();
  return wsl;
}

/** Error codes that the program in the distribution may report. */
const CODES: readonly unknown[] = [
  'LOCAL_AGENT_INVALID_INPUT',
  'LOCAL_AGENT_PERMISSION_DENIED',
  'LOCAL_AGENT_TIMED_OUT',
  'LOCAL_AGENT_LIMIT_EXCEEDED',
];

function dataOf(answer: unknown): Record<string, unknown> {
  if (!isPlainRecord(answer)) throw malformed();
  const { ok, data, code } = answer;
  // A code outside the list falls through to the next check and is reported as a malformed answer,
  // so the guest can't choose arbitrary errors.
  if (ok === false && CODES.includes(code))
    throw new LocalAgentContextError(localAgentContextErrorCode(code));
  if (ok !== true || !isPlainRecord(data)) throw malformed();
  return data;
}

/**
 * Refuses empty text, control characters and more than 256 units; exactly 256 still pass.
 */
function requireText(value: unknown): string {
  if (typeof value !== 'string' || value === '' || value.length > MAX_TEXT_LENGTH || CONTROL.test(value))
    throw malformed();
  return value;
}
