import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { buildSettings } from '../../common/build_settings';
import { installCommand } from './install_command';

test('only the expected script is run, and the session ends either way', () => {
  expect(installCommand).toThrow('尚未配置');
  const folder = mkdtempSync(join(tmpdir(), "kv-in'stall-"));
  const script = join(folder, 'published.sh');
  writeFileSync(script, 'echo "installing $*"\n');
  // Who is not root has a `sudo` here that asks for nothing.
  writeFileSync(join(folder, 'sudo'), '#!/bin/sh\nshift\nexec "$@"\n');
  chmodSync(join(folder, 'sudo'), 0o755);
  const run = () => {
    const env = { ...process.env, PATH: `${folder}:${process.env.PATH}` };
    return spawnSync('sh', { input: `${installCommand()}echo still here\n`, env, encoding: 'utf8' }).stdout;
  };

  buildSettings.panelInstallScriptUrl = `file://${script}`;
  buildSettings.panelInstallScriptDigest = createHash('sha256').update('another').digest('hex');
  expect(run()).toBe('install.sh: FAILED\n');
  buildSettings.panelInstallScriptDigest = createHash('sha256')
    .update('echo "installing $*"\n')
    .digest('hex');
  expect(run()).toBe('install.sh: OK\ninstalling -y --init-term-key\n');
  rmSync(folder, { recursive: true });
});
