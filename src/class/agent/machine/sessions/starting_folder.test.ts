import { homedir } from 'node:os';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { wslCall } from '../../../../../test/peers/wsl_call';
import { canBeGuest, WslLauncher } from '../../../../../test/peers/wsl_launcher';
import type { LocalDirectoryIntent } from '../../../../types/local_agent_session';
import { findStartingFolder, type StartingPlace } from './starting_folder';

describe.skipIf(!canBeGuest)('in a distribution', () => {
  const launcher = new WslLauncher('root');
  const { folder, executable } = launcher;
  let place: StartingPlace;
  beforeAll(async () => {
    const { environment, signal, assertCurrent, wsl } = await wslCall(launcher, folder);
    const { distribution, guestIdentity } = wsl ?? expect.fail('no guest');
    place = {
      ...{ environment, wsl, signal, assertCurrent },
      identity: { executable, shellFamily: 'sh', distribution, guestIdentity },
      readTerminal: (sessionId) => ({
        ...{ sessionId, executable, cwd: null },
        distribution: sessionId === 'foreign' ? 'Debian' : distribution,
      }),
    };
  });
  afterAll(() => launcher.remove());

  test.each<[LocalDirectoryIntent, string]>([
    [{ source: 'default' }, homedir()],
    [{ source: 'explicit', path: folder }, folder],
    [{ source: 'explicit', path: 'C:\\Windows' }, 'LOCAL_AGENT_DIRECTORY_INVALID'],
    [{ source: 'explicit', path: 'work' }, 'LOCAL_AGENT_DIRECTORY_INVALID'],
    [{ source: 'terminal', terminalSessionId: 'own' }, homedir()],
    [{ source: 'terminal', terminalSessionId: 'foreign' }, 'LOCAL_AGENT_DIRECTORY_INVALID'],
  ])('%j leads to %s', async (intent, expected) => {
    const found = findStartingFolder(intent, place);
    expect(await found.then(({ cwd }) => cwd, String)).toContain(expected);
  });
});
