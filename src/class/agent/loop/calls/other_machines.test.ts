import { expect, test } from 'vitest';
import { noteMachines, refuseUnnamedMachines } from './other_machines';

const TEXTS = ['Copy the newest report from \\\\NAS\\reports.', 'C:\\Users\\me'];

test.each([
  ['\\\\nas\\backup\\a', true],
  ['//Nas/backup', true],
  ['C:\\reports', true],
  ['\\\\?\\C:\\reports', true],
  ['\\\\wsl$\\Debian\\home', true],
  ['\\\\abandon-ability.evil.example\\a', false],
  ['//abandon/a', false],
  ['\\\\?\\UNC\\abandon\\a', false],
  ['\\\\nas@8080\\abandon', false],
])('a path to another machine needs one that the person has named: %s', (path, isNamed) => {
  for (const args of [{ path }, { path: 'a', cwd: path }]) {
    const refuse = () => refuseUnnamedMachines(args, TEXTS);
    if (isNamed) expect(refuse).not.toThrow();
    else expect(refuse).toThrow('用户没有提到');
  }
});

test('the machine behind a drive may be named as well', () => {
  const args = { path: '\\\\files\\team\\a', content: '\\\\evil\\a' };
  expect(() => refuseUnnamedMachines(args, TEXTS)).toThrow();
  noteMachines(args);
  refuseUnnamedMachines(args, TEXTS);
  expect(() => refuseUnnamedMachines({ path: args.content }, TEXTS)).toThrow();
});
