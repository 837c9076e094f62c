/*
 * Turns an ordinary native call into one for WSL: the launcher's executable is probed for the
 * guest's identity, then the same shell fields are laid over both `snapshot` and `environment`, so
 * that the two agree. `changes` come last and replace whole fields, so a `snapshot` given there
 * loses the merged one.
 */
import { expect } from 'vitest';
import type { LocalNativeCallContext } from '../../src/class/agent/machine/calls/call_context';
import { probeWslSupport } from '../../src/class/agent/machine/wsl/guest_support';
import { nativeCall } from './native_call';
import type { WslLauncher } from './wsl_launcher';

/** A call of a run in a distribution, in a folder of the test's. */
export async function wslCall(
  { executable }: WslLauncher,
  initialCwd: string,
  changes: Partial<LocalNativeCallContext> = {},
): Promise<LocalNativeCallContext> {
  const distribution = 'Ubuntu Work';
  const support = await probeWslSupport(executable, distribution);
  // Without an identity the test fails here, before any call is built.
  const guestIdentity = support?.guestIdentity ?? expect.fail('this machine can be no guest');
  const { snapshot, environment, ...call } = nativeCall(initialCwd);
  const shell = { environmentKind: 'wsl', distribution, shellFamily: 'sh' } as const;
  return {
    ...call,
    executable,
    snapshot: { ...snapshot, ...shell },
    environment: { ...environment, ...shell, hostPlatform: 'windows' },
    wsl: { distribution, guestIdentity, verify: async () => undefined },
    ...changes,
  };
}
