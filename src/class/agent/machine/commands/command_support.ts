/*
 * Answers whether a shell could be used, going from the cheapest question to the dearest: platform
 * and shell family, then the executable's path, then the helper.
 */
import { requireLocalPlatform } from '../../../../local/checks';
import { type HostPlatform, hostPlatform } from '../../../../local/host';
import { checkLocalProfilePath } from '../../../../local/path_check';
import type { LocalExecutionSnapshot } from '../../../../types/local_agent_session';
import { nativeHelper } from '../../../process/native_helper';

type ShellFamily = LocalExecutionSnapshot['shellFamily'];

const SHELLS: Record<HostPlatform, readonly ShellFamily[]> = {
  windows: ['powershell', 'cmd'],
  macos: ['bash', 'zsh', 'sh'],
  linux: ['bash', 'zsh', 'sh'],
};

/** Whether commands can be run in a shell of this machine. Never fails. */
export async function probeNativeCommandSupport(
  platform: HostPlatform,
  executable: string,
  shellFamily: ShellFamily,
  signal = new AbortController().signal,
  helper: Pick<typeof nativeHelper, 'isAvailable'> = nativeHelper,
): Promise<boolean> {
  // `cmd` on linux ends here, before the path is looked at.
  if (platform !== hostPlatform() || !SHELLS[platform].includes(shellFamily)) return false;
  const system = requireLocalPlatform(process.platform);
  // Both outcomes become a boolean, so a rejected check means no support instead of an error for
  // the caller.
  const isProgram = await checkLocalProfilePath(executable, 'executable', system, signal).then(
    () => true,
    () => false,
  );
  return isProgram && helper.isAvailable();
}
