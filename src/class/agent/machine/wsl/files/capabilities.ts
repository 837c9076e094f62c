/*
 * Runs a guest program that reports two booleans, `read` and `atomic`, and turns each into a fixed
 * group of file operations that can be offered.
 */
import type { AgentCapability } from '../../../../../rules/agent_capabilities';
import { isPlainRecord } from '../../../../../rules/records';
import { LocalAgentContextError } from '../../../policy/local_errors';
import { runWslPython } from '../run_python';
import program from './guest/capabilities.py?raw';

const LOOKING: readonly AgentCapability[] = ['file.list', 'file.stat', 'file.read', 'file.search'];
const CHANGING: readonly AgentCapability[] = ['file.write.atomic', 'file.delete'];

/**
 * Finds out which file operations the distribution's system offers. Whether a disk supports them shows with
 * each change.
 */
export async function probeWslFileCapabilities(
  executable: string,
  distribution: string,
  guestIdentity: string,
  assertCurrent: () => void,
  signal: AbortSignal,
): Promise<AgentCapability[]> {
  const found = await runWslPython({
    ...{ executable, distribution, expectedIdentity: guestIdentity, assertCurrent, signal },
    ...{ script: program, input: {}, timeoutMs: 3000, maxOutputBytes: 4096 },
  });
  // The run takes time, so the caller's check is made once more before the answer is used.
  assertCurrent();
  if (!isPlainRecord(found)) throw new LocalAgentContextError('LOCAL_AGENT_INTERNAL_ERROR');
  const { read, atomic } = found;
  if (typeof read !== 'boolean' || typeof atomic !== 'boolean')
    throw new LocalAgentContextError('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
  // With `read` true and `atomic` false this gives the four looking operations. With both false it
  // gives an empty list, which is an answer and not an error.
  return [...(read ? LOOKING : []), ...(atomic ? CHANGING : [])];
}
