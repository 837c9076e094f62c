/*
 * Checks that a refused access is blamed on ownership when the data folder really holds another
 * user's file.
 */
import { chownSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { isRoot } from '../../test/peers/ordinary_user';
import { explainFailure } from './failed_start';

test.runIf(isRoot)('whoever has started the program as root once is told how to get their files back', () => {
  const folder = mkdtempSync(join(tmpdir(), 'kv-foreign-'));
  const file = join(folder, 'config.json');
  writeFileSync(file, '{}');
  const refused = Object.assign(new Error('EACCES: permission denied'), { code: 'EACCES' });
  // EACCES alone isn't enough: while all files belong to the current user, the plain message comes
  // back.
  expect(explainFailure(refused, folder)).toBe(refused.message);
  // Giving a file away needs root, hence the condition on the test.
  chownSync(file, 65534, 65534);
  expect(explainFailure(refused, folder)).toContain(
    `${file}\n请在终端中运行：sudo chown -R "$USER" "${folder}"`,
  );
  rmSync(folder, { recursive: true });
});
