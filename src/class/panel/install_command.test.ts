import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { buildSettings } from '../../common/build_settings';
import { installCommand } from './install_command';

test('only the expected script is run, and the session ends either way', () => {
  expect(installCommand).toThrow('尚未配置');
  // The quote in the folder's name ends up in the script's URL, so the line works only if that is
  // quoted properly.
  const folder = mkdtempSync(join(tmpdir(), "kv-in'stall-"));
  const script = join(folder, 'published.sh');
  writeFileSync(script, 'echo "installing $*"\n');
  // The commands `sudo` and `id` are replaced, so that the user doesn't seem to be root. This `sudo` asks for
  // nothing, and what it writes can't be read by other users.
  const sudo = 'shift; mv roots install.sh 2>&-; "$@"; status=$?; mv install.sh roots; exit $status';
  for (const [name, does] of Object.entries({ sudo, id: 'echo 1000' }))
    writeFileSync(join(folder, name), `#!/bin/sh\n${does}\n`, { mode: 0o755 });
  const run = () => {
    // The folder comes first in the path, so its `sudo` and `id` are found before the system's.
    const env = { ...process.env, PATH: `${folder}:${process.env.PATH}` };
    // The `echo` after the line would show up in the output if the session went on.
    return spawnSync('sh', { input: `${installCommand()}echo still here\n`, env, encoding: 'utf8' }).stdout;
  };

  buildSettings.panelInstallScriptUrl = `file://${script}`;
  buildSettings.panelInstallScriptDigest = createHash('sha256').update('another').digest('hex');
  // The failed check breaks the `&&` chain, so the script's own output is missing.
  expect(run()).toBe('install.sh: FAILED\n');
  buildSettings.panelInstallScriptDigest = createHash('sha256')
    .update('echo "installing $*"\n')
    .digest('hex');
  expect(run()).toBe('install.sh: OK\ninstalling -y --init-term-key\n');
  rmSync(folder, { recursive: true });
});
