/*
 * Checks which queries are offered for a machine, without touching the real one. `hostWith` builds
 * a host on which just the listed paths exist and notes each path asked for, so that the tests can
 * also tell what was not looked for.
 */
import { expect, test } from 'vitest';
import { type ProbedHost, probeNativeSystemCapabilities } from './capabilities';

const ALWAYS = ['system.snapshot', 'command.lookup'];
const POWERSHELL = 'C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe';
const MODULE = 'C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\Modules\\CimCmdlets\\CimCmdlets.psd1';

function hostWith(platform: ProbedHost['platform'], present: string[]) {
  const asked: string[] = [];
  const look = async (path: string) => {
    // Noted before the check, so that paths which don't exist are in the list too.
    asked.push(path);
    if (!present.includes(path)) throw Object.assign(new Error('ENOENT'), { code: 'ENOENT' });
    return path;
  };
  const stat = async (path: string) => {
    await look(path);
    return { isFile: () => true, isDirectory: () => false };
  };
  const access = async (path: string) => void (await look(path));
  return { asked, host: { platform, systemRoot: 'C:\\Windows', files: { realpath: look, stat, access } } };
}

const probe = (platform: 'linux' | 'macos' | 'windows', host: ProbedHost, caller = new AbortController()) =>
  probeNativeSystemCapabilities(platform, () => {}, caller.signal, host);

// The second row shows that `lsof` doesn't count for ports on Linux, though it does on macOS, and
// the third that a program in `/usr/local/bin` isn't found. On Windows neither PowerShell nor its
// module is enough alone.
test.each<['linux' | 'macos' | 'windows', string[], string[]]>([
  ['linux', ['/bin/ps', '/usr/sbin/ss'], ['process.list', 'network.ports']],
  ['linux', ['/usr/bin/ps', '/usr/bin/lsof'], ['process.list']],
  ['linux', ['/usr/local/bin/ps'], []],
  ['macos', ['/usr/sbin/lsof'], ['network.ports']],
  ['windows', [POWERSHELL, MODULE], ['process.list', 'network.ports']],
  ['windows', [POWERSHELL], []],
  ['windows', [MODULE], []],
])('on %s with %j more can be asked: %j', async (platform, present, more) => {
  const { asked, host } = hostWith(platform, present);
  expect(await probe(platform, host)).toEqual([...ALWAYS, ...more]);
  if (!present.includes(POWERSHELL)) expect(asked).not.toContain(MODULE);
});

test('nothing is known of another system, nor told to whom has gone', async () => {
  const { host } = hostWith('macos', ['/bin/ps']);
  // Not even the two capabilities of `ALWAYS` are given when the platform asked for isn't that of
  // the host.
  expect(await probe('linux', host)).toEqual([]);
  const caller = new AbortController();
  const realpath = async (path: string) => {
    // Aborts in the middle of the search, when the check at its start has already passed.
    caller.abort();
    return path;
  };
  const late = { ...host, files: { ...host.files, realpath } };
  await expect(probe('macos', late, caller)).rejects.toThrow('LOCAL_AGENT_CANCELLED');
});
