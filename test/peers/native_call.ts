/*
 * Builds the snapshot and the call context that a native call on a Linux machine with bash would
 * get, filled with fixed values. `nativeCall` puts the result of `localSnapshot` into its context,
 * and both draw on the same target and shell, so that the two descriptions agree. What a test
 * passes in is spread last and wins over the defaults.
 */
import type { LocalNativeCallContext } from '../../src/class/agent/machine/calls/call_context';
import { LOCAL_NATIVE_ADAPTER } from '../../src/class/agent/resources/adapters';
import type { LocalExecutionSnapshot } from '../../src/types/local_agent_session';

/**
 * One digit only, or the id would no longer have the length of a UUID.
 */
const id = (digit: number) => `00000000-0000-4000-8000-00000000000${digit}`;

const target = { kind: 'local', deviceId: id(1), environmentId: id(2) } as const;
const shell = { platform: 'linux', pathStyle: 'posix', distribution: null, shellFamily: 'bash' } as const;

/** How a run works on this machine. */
export const localSnapshot = (changes: Partial<LocalExecutionSnapshot> = {}): LocalExecutionSnapshot => ({
  ...{ ...shell, target, initialCwd: '/home/me', schemaVersion: 1, sessionId: id(3), shellId: id(4) },
  ...{ environmentRevision: 1, environmentKind: 'native', cwdSource: 'explicit' },
  ...{ permissionMode: 'confirm', authorizationEpoch: 1, ...changes },
});

/** A call of a run on this machine, in a folder of the test's. */
export function nativeCall(
  initialCwd: string,
  { environment, snapshot, ...fields }: Partial<LocalNativeCallContext> = {},
): LocalNativeCallContext {
  // `snapshot` and `environment` are taken out of `fields` so that a partial one is merged with
  // the defaults instead of replacing them whole.
  return {
    runId: 'run',
    operationId: 'call',
    ownerKey: '[1,"page"]',
    snapshot: localSnapshot({ initialCwd, ...snapshot }),
    environment: {
      ...{ ...shell, ref: target, label: 'bash', environmentKind: 'native', hostPlatform: 'linux' },
      ...{ availability: 'ready', unavailableCode: null, shellId: id(4), shellLabel: 'bash', revision: 1 },
      capabilities: [...LOCAL_NATIVE_ADAPTER.capabilities],
      ...environment,
    },
    executable: '/bin/bash',
    signal: new AbortController().signal,
    assertCurrent: () => undefined,
    ...fields,
  };
}
