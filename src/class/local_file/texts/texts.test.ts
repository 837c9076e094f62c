/*
 * Runs `LocalFileTexts` on real files in a temporary folder and checks the bytes, rights and names
 * left on disk, the drafts, and the answers or error codes. `root`, `page` and `texts` are made
 * anew for each test, and the small helpers below work on them. A test typically opens a document,
 * changes something behind its back, saves with the version it got at opening, and reads the file
 * again. To act just before, during or after the swap of the file, tests wrap or replace
 * `replaceLocalTextFile`. A draft is offered as `recovery` only after the document that wrote it
 * is closed, so `closeText` comes before such a check.
 */
import { randomUUID } from 'node:crypto';
import {
  appendFileSync,
  chmodSync,
  copyFileSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { attributesOf, setAttribute } from '../../../../test/peers/extended_attributes';
import { PageDocument } from '../../../../test/peers/page_document';
import { until } from '../../../../test/peers/until';
import { common } from '../../../common/common';
import { sha256 } from '../../../common/digest';
import { LocalError } from '../../../local/local_error';
import type { LocalTextDocument } from '../../../types/local_file_editing';
import { TargetFolder } from '../target_folder';
import * as replacement from '../text_replacement';
import { readVersion } from './text_version';
import { LocalFileTexts } from './texts';

let root = '';
let page: PageDocument;
let texts: LocalFileTexts;
beforeEach(() => {
  // The temporary folder may itself be reached through a link. Resolving it first lets paths built
  // with `at` equal the ones that `realpathSync` gives later.
  root = realpathSync(mkdtempSync(join(tmpdir(), 'kv-texts-')));
  for (const name of ['files', 'db']) mkdirSync(at(name));
  page = new PageDocument(root);
  texts = new LocalFileTexts(at('drafts'));
});
afterEach(async () => {
  vi.restoreAllMocks();
  // Waits for running saves and drafts before the folder is removed, since they write into it.
  await texts.shutdown();
  common.transferDataSource?.$client.close();
  common.transferDataSource = null;
  page.close();
  rmSync(root, { recursive: true });
});

const at = (name: string) => join(root, name);
const NOTES = 'files/notes.txt';
const open = (name = NOTES) => texts.readText(page.owner, { path: at(name), requestId: randomUUID() });
const refused = (code: string) => ({ code: `LOCAL_${code}` });

/**
 * Counts on through all documents and tests. `begin` refuses a revision that is not above the last
 * one of its session, so each new request must have a higher number.
 */
let revision = 0;
function request({ documentId, version }: Pick<LocalTextDocument, 'documentId' | 'version'>, text: string) {
  revision += 1;
  return { documentId, version, text, revision, requestId: randomUUID() };
}
/**
 * `saveText` checks the request before it returns a promise, so a bad request throws at once,
 * while a failure during the work rejects. That is why some tests expect `toThrow` and others
 * `rejects`.
 */
const save = (document: LocalTextDocument, text: string) =>
  texts.saveText(page.owner, request(document, text));
function saveAs(document: LocalTextDocument, text: string, name: string | null) {
  // A null name stays null and stands for a person who closes the dialog without choosing.
  page.shell.answers.savePath = name && at(name);
  return texts.saveTextAs(page.owner, request(document, text));
}
const content = (name = NOTES) => readFileSync(at(name), 'utf8');

/** Runs `act` at the last moment before the file is replaced. */
function beforeSwap(act: () => unknown): void {
  // The real function is taken before the spy replaces it; otherwise the call inside the mock
  // would come back to the mock. Only the next save is affected.
  const { replaceLocalTextFile } = replacement;
  vi.spyOn(replacement, 'replaceLocalTextFile').mockImplementationOnce(async (...args) => {
    await act();
    return replaceLocalTextFile(...args);
  });
}

// Each name spells out the form that opening must report. The typed text has LF breaks throughout,
// so for the CRLF file `中\n文\n` must arrive as `中\r\n文\r\n`, while an empty file has no line
// ending to keep and gets the LF as typed.
test.each<[form: string, before: Buffer, after: Buffer]>([
  ['utf-8 crlf', Buffer.from('a\r\nb'), Buffer.from('中\r\n文\r\n')],
  ['utf-8 bom lf', Buffer.from('\ufeffa\nb'), Buffer.from('\ufeff中\n文\n')],
  ['utf-16le bom cr', Buffer.from('\ufeffa\rb', 'utf16le'), Buffer.from('\ufeff中\r文\r', 'utf16le')],
  [
    'utf-16be bom lf',
    Buffer.from('\ufeffa\nb', 'utf16le').swap16(),
    Buffer.from('\ufeff中\n文\n', 'utf16le').swap16(),
  ],
  ['utf-8 none', Buffer.from(''), Buffer.from('中\n文\n')],
  ['gb18030 lf', Buffer.from([0xce, 0xc4, 0x0a]), Buffer.from([0xd6, 0xd0, 0x0a, 0xce, 0xc4, 0x0a])],
])('%s: an edit changes the text alone', async (form, before, after) => {
  writeFileSync(at(NOTES), before);
  // Replacing a file creates a new one, so its rights and attributes have to be carried over. The
  // unusual mode 640 makes a lost one visible.
  chmodSync(at(NOTES), 0o640);
  setAttribute(at(NOTES), 'user.tag', Buffer.from('important'));
  const document = await open();
  const { encoding, bom, lineEnding, readOnly } = document;
  expect([encoding, ...(bom ? ['bom'] : []), lineEnding].join(' ')).toBe(form);
  expect(readOnly).toBe(false);

  const saved = await save(document, '中\n文\n');
  // Compares bytes and not decoded text, so that a lost byte-order mark or another encoding fails
  // too.
  expect(readFileSync(at(NOTES))).toEqual(after);
  expect(statSync(at(NOTES)).mode & 0o777).toBe(0o640);
  expect(attributesOf(at(NOTES))).toEqual([['user.tag', 'important']]);
  expect(readdirSync(at('files'))).toEqual(['notes.txt']);
  expect(readdirSync(at('drafts'))).toEqual([]);
  expect((await open()).version).toBe(saved.version);
});

test('what was typed into a text in a chosen encoding goes on in that one, and has only its characters', async () => {
  // These bytes are "中" in Big5, and another character in GB18030.
  writeFileSync(at(NOTES), Buffer.from([0xa4, 0xa4]));
  const file = { path: at(NOTES), encoding: 'big5' };
  const document = await texts.readText(page.owner, { ...file, requestId: randomUUID() });
  expect(document).toMatchObject({ text: '中', encoding: 'big5', isDamaged: false });
  // The draft is stored before the text is encoded. So the save fails on the character that Big5
  // lacks, but the draft already holds `中这`.
  await expect(save(document, '中这')).rejects.toMatchObject(refused('TEXT_CHARACTER_MISSING'));
  texts.closeText(page.owner, document.documentId);
  // No encoding is given this time. It comes from the draft; a guess from the two bytes alone
  // could give the other character.
  const next = await open();
  expect(next).toMatchObject({ text: '中', encoding: 'big5', recovery: { text: '中这' } });
  await save(next, '中文');
  expect(readFileSync(at(NOTES)).toString('hex')).toBe('a4a4a4e5');
});

// The first file holds plain text, so it is its name that rules it out. The last is one byte above
// the limit of 4 MiB; a file of exactly that size would pass the check.
test.each<[what: string, code: string, name: string, bytes: Buffer | string]>([
  ['a picture', 'FILE_UNSUPPORTED', 'a.png', 'no picture'],
  ['neither text nor anything else', 'TEXT_ENCODING_UNSUPPORTED', 'a', Buffer.from([0xff, 0])],
  ['too long', 'TEXT_TOO_LARGE', 'a.log', Buffer.alloc(4 * 1024 * 1024 + 1, 'a')],
])('a file that is %s is not edited', async (_, code, name, bytes) => {
  writeFileSync(at(name), bytes);
  await expect(open(name)).rejects.toMatchObject(refused(code));
});

// In each case a replacement would change more than the text: mixed line ends can't be restored
// from the edit, a second name would keep the old text, and a protected file is not to be written.
test.each<[why: string, prepare: () => void]>([
  ['its line ends are mixed', () => writeFileSync(at(NOTES), 'a\r\nb\n')],
  ['it has a second name', () => linkSync(at(NOTES), at('second'))],
  ['it is protected', () => chmodSync(at(NOTES), 0o444)],
])('a file is only shown when %s', async (_, prepare) => {
  writeFileSync(at(NOTES), 'old');
  prepare();
  const before = content();
  const document = await open();
  expect(document.readOnly).toBe(true);
  await expect(save(document, 'new')).rejects.toMatchObject(refused('FILE_READ_ONLY'));
  expect(content()).toBe(before);
});

test('a link stays one, and the file behind it gets the text', async () => {
  writeFileSync(at(NOTES), 'old');
  symlinkSync(at(NOTES), at('link'));
  await save(await open('link'), 'new');
  expect(content()).toBe('new');
  // Had the new file been put at the path of the link, the link would be gone and `notes.txt`
  // would still say `old`.
  expect(realpathSync(at('link'))).toBe(at(NOTES));
});

// These take two different checks. Before a save, `keepUp` finds another digest; at the last
// moment it has already passed, and the replacement itself has to notice the change.
test.each<[when: string, change: (act: () => void) => void]>([
  ['before a save', (act) => act()],
  ['at the last moment', beforeSwap],
])(
  'what another program writes %s stays, and the typed text is offered at the next opening',
  async (_, change) => {
    writeFileSync(at(NOTES), 'old');
    const document = await open();
    change(() => writeFileSync(at(NOTES), 'theirs'));
    await expect(save(document, 'mine')).rejects.toMatchObject(refused('FILE_CHANGED'));
    expect(content()).toBe('theirs');
    expect(readdirSync(at('files'))).toEqual(['notes.txt']);
    texts.closeText(page.owner, document.documentId);

    const { recovery } = await open();
    // The draft names the version that the typing started from, not that of `theirs`, so the two
    // can be told apart.
    expect(recovery).toMatchObject({ text: 'mine', baseVersion: document.version });
    expect(await texts.listDrafts(page.owner)).toEqual([
      { draftId: recovery?.draftId, path: at(NOTES), updatedAt: recovery?.updatedAt },
    ]);
    await texts.discardDraft(page.owner, recovery?.draftId);
    expect((await open()).recovery).toBeNull();
  },
);

// Content and digest stay the same here, and only the state differs. `keepUp` then takes over the
// file as it is now, so the save keeps the new mode and not the one seen at opening.
test.each<[what: string, change: () => void, mode: number]>([
  ['gets other rights', () => chmodSync(at(NOTES), 0o755), 0o755],
  [
    'is written once more',
    () => {
      rmSync(at(NOTES));
      writeFileSync(at(NOTES), 'old', { mode: 0o600 });
    },
    0o600,
  ],
])('a text whose file %s while it is open is saved there', async (_, change, mode) => {
  writeFileSync(at(NOTES), 'old');
  const document = await open();
  change();
  await save(document, 'new');
  expect([content(), statSync(at(NOTES)).mode & 0o777]).toEqual(['new', mode]);
});

test('what is typed follows its file to another name, also when that is given while the file is open', async () => {
  writeFileSync(at(NOTES), 'old');
  const document = await open();
  const type = (text: string) => {
    // A draft is sent without a request id, which only saves need to recognize a repetition.
    const { requestId: _, ...draft } = request(document, text);
    return texts.saveDraft(page.owner, draft);
  };
  await type('typed');
  // The file has to be at its new path before `follow` is called, since `followFile` reads it
  // there.
  renameSync(at('files'), at('moved'));
  await texts.follow(at('files'), at('moved'));
  expect(await texts.listDrafts(page.owner)).toMatchObject([{ path: at('moved/notes.txt') }]);
  await type('typed on');
  // While the text is open, its draft isn't offered to others.
  expect(await open('moved/notes.txt')).toMatchObject({ recovery: null });
  texts.closeText(page.owner, document.documentId);
  expect(await open('moved/notes.txt')).toMatchObject({ recovery: { text: 'typed on' } });
});

test('an open text is saved where its file has gone, and only where nobody else has changed that', async () => {
  writeFileSync(at(NOTES), 'old');
  const document = await open();
  renameSync(at('files'), at('moved'));
  await texts.follow(at('files'), at('moved'));
  await save(document, 'new');
  // This is how a file is moved to another disk.
  copyFileSync(at('moved/notes.txt'), at('copied'));
  rmSync(at('moved/notes.txt'));
  await texts.follow(at('moved/notes.txt'), at('copied'));
  // `document` still has the version from its opening. After the first save the session expects
  // the digest of `new`, so the next request must name that one.
  const saved = { ...document, version: sha256('new') };
  await save(saved, 'newer');
  expect(content('copied')).toBe('newer');

  renameSync(at('copied'), at('theirs'));
  // The content changes before `follow` looks at it. The session takes the new path but keeps its
  // old digest, so the next save finds a difference and is refused.
  writeFileSync(at('theirs'), 'theirs');
  await texts.follow(at('copied'), at('theirs'));
  await expect(save({ ...document, version: sha256('newer') }, 'mine')).rejects.toMatchObject(
    refused('FILE_CHANGED'),
  );
  expect(content('theirs')).toBe('theirs');
});

test('what an earlier release has kept of a file that is still the same goes on from there', async () => {
  writeFileSync(at(NOTES), 'old');
  const document = await open();
  const { version } = await readVersion(at(NOTES), new AbortController().signal);
  // Names the whole state as the base, as those drafts did. When the file is opened in the same
  // state, `readText` gives the digest in its place.
  const { requestId: _, ...draft } = request({ ...document, version: version.state }, 'typed');
  await texts.saveDraft(page.owner, draft);
  texts.closeText(page.owner, document.documentId);
  expect((await open()).recovery).toMatchObject({ text: 'typed', baseVersion: document.version });
});

test('what another program writes right behind a save does not pass for what was saved', async () => {
  writeFileSync(at(NOTES), 'old');
  const document = await open();
  const { replaceLocalTextFile } = replacement;
  vi.spyOn(replacement, 'replaceLocalTextFile').mockImplementationOnce(async (...args) => {
    const answer = await replaceLocalTextFile(...args);
    appendFileSync(at(NOTES), ' and theirs');
    return answer;
  });
  await expect(save(document, 'mine')).rejects.toMatchObject(refused('OPERATION_OUTCOME_UNKNOWN'));
  // The failed save left the session at the version of `old`, while the file now holds `mine and
  // theirs`. The digests differ, so the added words are not overwritten.
  await expect(save(document, 'mine again')).rejects.toMatchObject(refused('FILE_CHANGED'));
  expect(content()).toBe('mine and theirs');
});

test('a text under a new name is a new file, which is edited from then on', async () => {
  writeFileSync(at(NOTES), 'old');
  const document = await open();
  expect(await saveAs(document, 'new', null)).toBeNull();
  await expect(saveAs(document, 'new', NOTES)).rejects.toMatchObject(refused('FILE_EXISTS'));
  await expect(saveAs(document, 'new', 'files/a.png')).rejects.toMatchObject(refused('FILE_UNSUPPORTED'));
  const saved = await saveAs(document, 'new', 'files/copy.txt');
  expect(saved).toMatchObject({ path: at('files/copy.txt'), readOnly: false });
  expect(statSync(at('files/copy.txt')).mode & 0o777).toBe(0o600);
  // The document id is the same, but its session now points to the copy. So `newer` goes there and
  // `notes.txt` keeps `old`.
  await save({ ...document, version: saved?.version ?? '' }, 'newer');
  expect([content(), content('files/copy.txt')]).toEqual(['old', 'newer']);
  expect(await texts.listDrafts(page.owner)).toEqual([]);

  // The file is gone from the disk, but still open in another tab.
  const other = await open();
  rmSync(at('files/copy.txt'));
  await expect(saveAs(other, 'x', 'files/copy.txt')).rejects.toMatchObject(refused('REQUEST_CONFLICT'));
});

test('a new file never lands in a folder that has come in the place of the chosen one', async () => {
  writeFileSync(at(NOTES), 'old');
  const document = await open();
  mkdirSync(at('chosen'));
  beforeSwap(() => {
    renameSync(at('chosen'), at('moved'));
    mkdirSync(at('chosen'));
  });
  // The chosen folder is held open, so the text is saved there, though the path leads to another folder by
  // now.
  await expect(saveAs(document, 'new', 'chosen/copy.txt')).rejects.toMatchObject(
    refused('OPERATION_OUTCOME_UNKNOWN'),
  );
  expect([readdirSync(at('chosen')), readdirSync(at('moved'))]).toEqual([[], ['copy.txt']]);
});

test('a save that comes twice is done once, and nothing old comes after it', async () => {
  writeFileSync(at(NOTES), 'old');
  const document = await open();
  const asked = request(document, 'new');
  const [first, second] = await Promise.all([
    texts.saveText(page.owner, asked),
    texts.saveText(page.owner, asked),
  ]);
  expect(second).toEqual(first);
  expect(await texts.saveText(page.owner, asked)).toEqual(first);
  // A request id stands for one text. The signature contains the digest of the text, so the same
  // id with another text is refused and not answered with the earlier result.
  const other = { ...asked, text: 'other' };
  expect(() => texts.saveText(page.owner, other)).toThrow('LOCAL_REQUEST_INVALID');
  const { requestId: _, ...late } = { ...asked, revision: asked.revision - 1 };
  expect(() => texts.saveDraft(page.owner, late)).toThrow('LOCAL_REQUEST_CONFLICT');
  // Half of a surrogate pair and a null character are refused before the request takes its
  // revision, so nothing is stored or written.
  for (const text of ['\ud800', 'a\0'])
    expect(() => save(document, text)).toThrow('LOCAL_TEXT_ENCODING_UNSUPPORTED');
  expect(content()).toBe('new');
});

test('closing a document, or its page, ends a save that has not reached the file', async () => {
  writeFileSync(at(NOTES), 'old');
  const endings = [
    (document: LocalTextDocument) => texts.closeText(page.owner, document.documentId),
    () => page.reload(),
  ];
  for (const end of endings) {
    const document = await open();
    const saving = save(document, 'new');
    // Comes in the same turn as the save, before that can get to the file.
    end(document);
    await expect(saving).rejects.toThrow();
    texts.cleanupOwner(page.owner);
    expect(() => save(document, 'newer')).toThrow();
  }
  await texts.shutdown();
  expect(content()).toBe('old');
});

test('a save that has reached the file is finished, also when its document closes', async () => {
  writeFileSync(at(NOTES), 'old');
  const document = await open();
  const { replaceLocalTextFile } = replacement;
  vi.spyOn(replacement, 'replaceLocalTextFile').mockImplementationOnce(async (...args) => {
    const replaced = replaceLocalTextFile(...args);
    // Lets the real replacement get under way before the document closes. The caller can't be told
    // a result any more, but the file must end up whole.
    await setImmediate();
    texts.closeText(page.owner, document.documentId);
    return replaced;
  });
  await expect(save(document, 'new')).rejects.toMatchObject(refused('OPERATION_OUTCOME_UNKNOWN'));
  await texts.shutdown();
  expect([content(), readdirSync(at('files'))]).toEqual(['new', ['notes.txt']]);
});

test('a save shows no second file while it is written, and works also where each file has a name', async () => {
  writeFileSync(at(NOTES), 'old');
  const beside = () => readdirSync(at('files')).length - 1;
  for (const [canBeNameless, names] of [
    [true, 0],
    [false, 1],
  ] as const) {
    // With null here, the new content needs a name in the folder while it is written, so one more
    // file is seen beside `notes.txt` until the swap.
    if (!canBeNameless) vi.spyOn(TargetFolder.prototype, 'createNameless').mockResolvedValue(null);
    beforeSwap(() => expect(beside()).toBe(names));
    await save(await open(), `new ${names}`);
    expect([content(), beside()]).toEqual([`new ${names}`, 0]);
  }
});

test('a save that takes too long is told as unknown, and nothing else is written until it has ended', async () => {
  writeFileSync(at(NOTES), 'old');
  const [document, other] = [await open(), await open()];
  // Only these timers are faked, so file access and promises go on as usual and the time limit can
  // run out without a wait.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  let goOn = () => {};
  const isReached = new Promise<void>((reached) =>
    vi.spyOn(replacement, 'replaceLocalTextFile').mockImplementationOnce(() => {
      reached();
      return new Promise((_, reject) => {
        goOn = () => reject(new LocalError('LOCAL_OPERATION_OUTCOME_UNKNOWN'));
      });
    }),
  );
  const saving = save(document, 'new');
  // The expectation is attached before the timers run, so that the rejection already has a handler
  // when it comes.
  const outcome = expect(saving).rejects.toMatchObject(refused('OPERATION_OUTCOME_UNKNOWN'));
  await isReached;
  vi.runAllTimers();
  vi.useRealTimers();
  await outcome;
  // The caller has its answer, but the work has not ended. `running` still blocks this document,
  // and the lock on the path blocks the other one.
  expect(() => save(document, 'newer')).toThrow('LOCAL_REQUEST_CONFLICT');
  await expect(save(other, 'newer')).rejects.toMatchObject(refused('REQUEST_CONFLICT'));
  goOn();
  // The lock is released only after the failed commit has unwound, so an early try may still meet
  // a conflict. Each try is a new request with a higher revision.
  await until(() => save(other, 'newest'));
  expect(content()).toBe('newest');
});
