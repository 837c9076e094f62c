import { isSha256 } from '../../../../common/digest';
import { isPlainRecord } from '../../../../rules/records';
import { LocalAgentContextError } from '../../policy/local_errors';
import { runWslPython } from './run_python';

interface WslSupport {
  /** Changes after a restart of the guest, for another account, and with other system programs. */
  guestIdentity: string;
}

/**
 * Null when our programs can't run in the distribution. It must be running already, else this would start it.
 */
export async function probeWslSupport(
  executable: string,
  distribution: string,
  assertCurrent: () => void = () => undefined,
  signal = new AbortController().signal,
): Promise<WslSupport | null> {
  try {
    const result = await runWslPython({
      ...{
        executable,
        distribution,
        assertCurrent,
        signal,
        input: {},
        timeoutMs: 5000,
        maxOutputBytes: 1024,
      },
      script: 'emit({"guestIdentity": guest_identity})',
    });
    const guestIdentity = isPlainRecord(result) ? result.guestIdentity : undefined;
    return isSha256(guestIdentity) ? { guestIdentity } : null;
  } catch (error) {
    const isUnknown = error instanceof LocalAgentContextError && error.code === 'LOCAL_AGENT_RESULT_UNKNOWN';
    if (signal.aborted || isUnknown) throw error;
    assertCurrent();
    return null;
  }
}
