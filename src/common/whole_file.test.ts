/*
 * Runs `writeWholeFile` in real temporary folders, then reads back names, text and mode bits. The
 * folder's listing shows both that the file was replaced and that no draft stayed beside it.
 */
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { draftNameOf, isBesideName } from './beside_name';
import { keepsNameBytes, textOfBytes } from './byte_names';
import { writeWholeFile } from './whole_file';

test('a file is replaced for its owner alone, and no other file of the folder is touched', () => {
  const folder = mkdtempSync(join(tmpdir(), 'kv-whole-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [file, theirs] = [join(folder, 'records.json'), join(folder, 'records.json.tmp')];
  writeFileSync(theirs, 'theirs');
  // The draft that a killed process would leave.
  const left = draftNameOf('records.json');
  expect(isBesideName(left)).toBe(true);
  writeFileSync(join(folder, left), 'a part');
  // A file that is opened again keeps its mode, and the rename would carry 0o644 over to the
  // target. The 0o600 below therefore needs the old draft removed before a new one is created.
  chmodSync(join(folder, left), 0o644);
  writeWholeFile(file, 'secret');
  expect(readdirSync(folder).sort()).toEqual(['records.json', 'records.json.tmp']);
  expect([readFileSync(file, 'utf8'), readFileSync(theirs, 'utf8')]).toEqual(['secret', 'theirs']);
  expect(statSync(file).mode & 0o777).toBe(0o600);
});

test.runIf(keepsNameBytes)('a file keeps a name that is no UTF-8, in a folder with such a name', () => {
  const folder = mkdtempSync(join(tmpdir(), 'kv-whole-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // In latin1 `ü` is the single byte 0xFC, which never occurs in UTF-8, so a path decoded as UTF-8
  // on the way would no longer lead here.
  const inner = Buffer.from(join(folder, 'Büro'), 'latin1');
  const file = Buffer.from(join(folder, 'Büro/Hüte.json'), 'latin1');
  mkdirSync(inner);
  writeFileSync(file, 'old');
  writeWholeFile(textOfBytes(file), 'new');
  expect([readdirSync(inner).length, readFileSync(file, 'utf8')]).toEqual([1, 'new']);
});
