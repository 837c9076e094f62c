import {
  chmodSync,
  chownSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { attributesOf, setAttribute } from '../../test/peers/extended_attributes';
import { copyExtendedAttributes } from './posix/extended_attributes';
import { putInPlace } from './put_in_place';

let folder: string;
let arrived: string;
let target: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kv-place-'));
  [arrived, target] = [join(folder, 'arrived'), join(folder, 'target')];
  return () => rmSync(folder, { recursive: true });
});

const put = (overwrite = true) => putInPlace({ arrived, target, overwrite }, copyExtendedAttributes);
const isRoot = process.getuid?.() === 0;

test.each([
  ['alone', () => {}],
  ['with a second name', () => linkSync(target, `${target}-2`)],
])('a file %s gets new content, and keeps all else', (_, prepare) => {
  writeFileSync(target, 'a longer old text');
  setAttribute(target, 'user.note', Buffer.from('mine'));
  if (isRoot) chownSync(target, 54_321, 54_322);
  chmodSync(target, 0o4751);
  prepare();
  const facts = () => {
    const { mode, uid, gid, nlink } = statSync(target);
    return { mode, uid, gid, nlink, attributes: attributesOf(target) };
  };
  const before = facts();
  writeFileSync(arrived, 'new', { mode: 0o600 });
  put();
  expect(facts()).toEqual(before);
  for (const name of readdirSync(folder)) expect(readFileSync(join(folder, name), 'utf8')).toBe('new');
});

test('a folder is merged file by file, and what is new moves whole', () => {
  for (const at of [arrived, target]) {
    mkdirSync(join(at, 'both'), { recursive: true });
    writeFileSync(join(at, 'both/file'), at);
  }
  mkdirSync(join(arrived, 'new/inner'), { recursive: true });
  writeFileSync(join(target, 'both/theirs'), '');
  symlinkSync('nowhere', join(arrived, 'link'));
  symlinkSync('/', join(target, 'link'));
  put();
  const found = readdirSync(target, { recursive: true }).sort();
  expect(found).toEqual(['both', 'both/file', 'both/theirs', 'link', 'new', 'new/inner']);
  expect(readFileSync(join(target, 'both/file'), 'utf8')).toBe(arrived);
});

test('nothing of a folder changes when one thing in it can not be replaced', () => {
  for (const at of [arrived, target]) {
    mkdirSync(at);
    writeFileSync(join(at, 'a'), at);
  }
  mkdirSync(join(arrived, 'b'));
  writeFileSync(join(target, 'b'), '');
  expect(() => put()).toThrow('SFTP_TRANSFER_TYPE_MISMATCH');
  expect(readFileSync(join(target, 'a'), 'utf8')).toBe(target);
});

test.each(['file', 'folder'])('without leave, what stands in the place of a %s stays', (kind) => {
  if (kind === 'folder') mkdirSync(arrived);
  else writeFileSync(arrived, 'new');
  writeFileSync(target, 'old');
  expect(() => put(false)).toThrow('EEXIST');
  expect(readFileSync(target, 'utf8')).toBe('old');
});
