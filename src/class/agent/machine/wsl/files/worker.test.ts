/*
 * Runs the worker program against real files in a temporary folder and checks what it changes,
 * refuses, lists, reads and finds. Requests take two phases: bind runs 'prepare' and copies the
 * versions it gives, then run with 'execute' carries the request out. A meanwhile object has
 * Python code run at the nth passing of the named steps, which is how tests kill, stop or overtake
 * the program midway. beforeEach lays out the folder anew, with 'notes' holding 'old' and an empty
 * trash.
 */
import {
  chmodSync,
  chownSync,
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import {
  addToAccessList,
  attributesOf,
  setAttribute,
} from '../../../../../../test/peers/extended_attributes';
import { type GuestRun, guestPrograms } from '../../../../../../test/peers/guest_program';
import { isRoot } from '../../../../../../test/peers/ordinary_user';
import { bytesOfText } from '../../../../../common/byte_names';
import { sha256 } from '../../../../../common/digest';
import { MAX_CHANGED_BYTES } from '../../../../../local/changed_file_limit';
import { isSensitiveFilePath } from '../../../policy/sensitive_paths';
import { WSL_FILE_WORKER } from './worker_program';

const ENCODINGS = ['utf-8', 'big5', 'windows-1252', 'gb18030'];
/**
 * Fixed, because the program builds names from it that the tests look for: the trashed file, its
 * .trashinfo and the temporary .kv-agent file.
 */
const NONCE = '00000000-0000-4000-8000-000000000001';
const runGuestProgram = guestPrograms();
/**
 * As root the suite runs twice, for root and for an ordinary user. Where getuid is missing the
 * suite is skipped, so the 0 just fills the list.
 */
const USERS = isRoot ? [0, 1] : [process.getuid?.() ?? 0];

describe.skipIf(process.platform !== 'linux').each(USERS)('as user %i', (userId) => {
  let folder = '';
  const at = (...names: string[]) => join(folder, 'work', ...names);
  const trashed = (part: string) => join(folder, '.local/share/Trash', part);
  const text = (path: string) => readFileSync(path, 'utf8');
  const names = () => readdirSync(at()).sort();

  function makeOwn(path: string, content?: string, mode = 0o700): void {
    if (content === undefined) mkdirSync(path, { recursive: true });
    else writeFileSync(path, content);
    // The tests may run as root while the program runs as user 1, who then has to own what it
    // works on.
    if (isRoot) chownSync(path, userId, userId);
    // Set afterwards, because the umask can take bits from a mode given at creation.
    chmodSync(path, mode);
  }
  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'kv-guest-files-'));
    // From the home folder down to Trash/files and Trash/info, all with mode 0700: a deletion
    // refuses a trash folder that its group can read, as a test below shows.
    for (const path of [folder, at(), dirname(trashed('')), ...['', 'files', 'info'].map(trashed)])
      makeOwn(path);
    makeOwn(at('notes'), 'old', 0o640);
  });
  afterEach(() => rmSync(folder, { recursive: true }));

  type Meanwhile = GuestRun['meanwhile'];
  interface Answer {
    ok: boolean;
    code?: string;
    data: Record<string, unknown>;
  }

  function run(phase: string, request: Record<string, unknown>, meanwhile?: Meanwhile) {
    // As bigint, since large inode numbers would be rounded as plain numbers and give another
    // identity.
    const { dev, ino } = statSync(at(), { bigint: true });
    const cwd = { cwd: at(), cwdIdentity: sha256(JSON.stringify([at(), String(dev), String(ino)])) };
    // The request comes after the defaults, so a test can give another path or a false
    // cwdIdentity. phase and nonce come last and cannot be replaced.
    const input = { path: at('notes'), ...cwd, ...request, phase, nonce: NONCE };
    return runGuestProgram(WSL_FILE_WORKER, { input, home: folder, userId, meanwhile }) as Answer;
  }
  /** The request with the versions that an approval binds it to. */
  function bind(request: Record<string, unknown>) {
    const { ok, code, data } = run('prepare', request);
    // Without this, a failed preparation would go on with undefined versions and hide its own
    // code.
    if (!ok) throw new Error(code);
    return { ...request, pathVersion: data.pathVersion, parentIdentity: data.parentIdentity };
  }
  const carryOut = (request: Record<string, unknown>) => run('execute', bind(request));

  const write = (content: string, old = 'old') => ({
    ...{
      operation: 'write_atomic',
      contentBase64: btoa(content),
      expectedSha256: sha256(old),
    },
  });
  const remove = { operation: 'delete', expectedSha256: sha256('old') };

  describe('a change that is killed at any of its steps', () => {
    const isOldOrNew = () => expect(['old', 'new']).toContain(text(at('notes')));
    test.each([
      ['a write', () => write('new'), isOldOrNew],
      [
        'a new file',
        () => ({ operation: 'create', path: at('fresh') }),
        () => {
          // The new file may be there already, but then empty and with its final rights: 0o100600
          // is a regular file that its owner alone may read and write.
          if (existsSync(at('fresh')))
            expect(statSync(at('fresh'))).toMatchObject({ size: 0, mode: 0o100600 });
        },
      ],
      [
        'a deletion',
        () => remove,
        () => {
          const file = trashed(`files/${NONCE}`);
          const places = [at('notes'), file].filter(existsSync);
          // Exactly one of the two places holds the text; both or neither would give another list.
          expect(places.map(text)).toEqual(['old']);
          // The note on where the file came from has to be there before the file is, or a kill in
          // between would leave a trashed file that nobody can put back.
          if (places.includes(file)) expect(text(trashed(`info/${NONCE}.trashinfo`))).toContain(at('notes'));
        },
      ],
    ])('%s is whole or not there', (_, makeRequest, check) => {
      const steps = ['fsync', 'unlink', 'rename_at', 'is_moved', 'confirm'];
      let answer = null;
      let nth = 0;
      // A killed run gives no answer, so the kill moves one step further each time until a run
      // gets past them all and answers.
      while (!answer) {
        // What a killed run left behind has to go: a 'fresh' from the round before would make the
        // next creation a conflict.
        for (const place of [at(), trashed('files'), trashed('info')])
          for (const name of readdirSync(place)) rmSync(join(place, name));
        makeOwn(at('notes'), 'old', 0o640);
        const request = bind(makeRequest());
        // Signal 9 cannot be caught, so the program gets no chance to tidy up.
        answer = run('execute', request, { steps, nth: ++nth, python: 'os.kill(os.getpid(), 9)' });
        check();
      }
      expect(answer).toMatchObject({ ok: true });
      // The last run was not killed, so more than 3 means at least three kills. If no step had
      // matched, the loop would end at 1 and prove nothing.
      expect(nth).toBeGreaterThan(3);
    });
  });

  test('a change that is stopped at any of its steps leaves nothing half-done beside the file', () => {
    const steps = ['fsync', 'begin', 'rename_at', 'unlink'];
    // Unlike signal 9 this one can be handled, so here the program is expected to clean up after
    // itself.
    const python = `import signal; os.kill(os.getpid(), signal.SIGRTMIN)`;
    const ends = new Set<string>();
    for (let nth = 1; nth <= 10; nth += 1) {
      const { ok, code } = run('execute', bind(write('new')), { steps, nth, python });
      ends.add(ok ? 'applied' : `${code}`);
      expect(names()).toEqual(['notes']);
      expect(text(at('notes'))).toBe(ok ? 'new' : 'old');
      makeOwn(at('notes'), 'old', 0o640);
    }
    // A Set keeps the order of first arrival, so this also says that the first run was stopped and
    // a later one got through.
    expect([...ends]).toEqual(['LOCAL_AGENT_CANCELLED', 'applied']);
  });

  describe('somebody else is faster', () => {
    // 'the same text' has the content and rights of the old file and differs by its inode, so a
    // comparison of digests would miss it. The link points at nothing.
    const others: [string, (path: string) => void][] = [
      ['another text', (path) => makeOwn(path, 'theirs')],
      ['the same text', (path) => makeOwn(path, 'old', 0o640)],
      ['a long file', (path) => makeOwn(path, 'x'.repeat(MAX_CHANGED_BYTES + 1))],
      ['a link', (path) => symlinkSync('nowhere', path)],
      ['a folder', (path) => makeOwn(path)],
    ];
    const putTheirs = (name: string) => {
      const [from, to] = [join(folder, 'theirs'), at(name)].map((path) => JSON.stringify(path));
      // The present file is unlinked first because a folder cannot be renamed onto a file. For
      // 'fresh' exists gives False, and unlink is passed over.
      return `os.path.exists(${to}) and os.unlink(${to}); os.rename(${from}, ${to})`;
    };
    const inode = (path: string) => lstatSync(path).ino;

    test.each(others)('with %s: it gets its name back, and nothing is left beside it', (_, make) => {
      for (const request of [write('new'), remove, { operation: 'create', path: at('fresh') }]) {
        const name = request.operation === 'create' ? 'fresh' : 'notes';
        // The write and the deletion both end with 'notes' removed, so it is made again for the
        // next request.
        makeOwn(at('notes'), 'old', 0o640);
        make(join(folder, 'theirs'));
        // A rename keeps the inode, which shows below that their very file is there and not a
        // copy.
        const theirs = inode(join(folder, 'theirs'));
        const meanwhile = { steps: ['begin'], nth: 1, python: putTheirs(name) };
        const answer = run('execute', bind(request), meanwhile);
        expect(answer).toEqual({ ok: false, code: 'LOCAL_AGENT_FILE_CONFLICT', outcomeUnknown: false });
        expect(inode(at(name))).toBe(theirs);
        rmSync(at(name), { recursive: true });
        // A creation does not touch 'notes', so it stays. Otherwise theirs was the one file in the
        // folder and has just been removed. The trash is empty in either case.
        expect([...names(), ...readdirSync(trashed('files')), ...readdirSync(trashed('info'))]).toEqual(
          name === 'fresh' ? ['notes'] : [],
        );
      }
    });

    test('and goes on writing into the old file: that gets its name back', () => {
      // By this step the old file carries the temporary name, so the append reaches it there, as
      // it would from a program that still has the file open.
      const python = `open(${JSON.stringify(at(`.kv-agent-${NONCE}.tmp`))}, 'a').write(' and theirs')`;
      const answer = run('execute', bind(write('new')), { steps: ['confirm'], nth: 1, python });
      expect(answer).toMatchObject({ code: 'LOCAL_AGENT_FILE_CONFLICT', outcomeUnknown: false });
      expect(text(at('notes'))).toBe('old and theirs');
      expect(names()).toEqual(['notes']);
    });

    test('after the change: nobody knows, and every text is still there', () => {
      makeOwn(join(folder, 'theirs'), 'theirs');
      const meanwhile = { steps: ['is_moved'], nth: 1, python: putTheirs('notes') };
      const answer = run('execute', bind(write('new')), meanwhile);
      expect(answer).toEqual({ ok: false, code: 'LOCAL_AGENT_RESULT_UNKNOWN', outcomeUnknown: true });
      // The old text is kept under a name that sorts before 'notes', so it comes first.
      expect(names().map((name) => text(at(name)))).toEqual(['old', 'theirs']);
    });
  });

  test('a write keeps rights, owner and attributes, and can be taken back', () => {
    setAttribute(at('notes'), 'user.kv', Buffer.from('mine'));
    addToAccessList(at('notes'));
    // Includes the setgid bit, which would be lost if just the nine rights bits were carried over.
    chmodSync(at('notes'), 0o2660);
    if (userId === 0) chownSync(at('notes'), 7, 8);
    const facts = () => {
      const { mode, uid, gid } = statSync(at('notes'));
      return { mode, uid, gid, attributes: attributesOf(at('notes')).sort() };
    };
    const before = facts();
    const old = btoa('old');
    expect(run('prepare', { ...write('new'), givesOld: true }).data).toMatchObject({ oldBase64: old });
    const { data } = carryOut(write('new'));
    expect(data).toMatchObject({ status: 'applied', sha256: sha256('new') });
    expect([text(at('notes')), names()]).toEqual(['new', ['notes']]);
    expect(facts()).toEqual(before);

    // The rollback has to find the version that the write made. The digests change places: 'new'
    // is now what is expected, and 'old' what has to come out.
    const { version: expectedVersion } = data;
    const digests = { expectedSha256: sha256('new'), originalSha256: sha256('old') };
    const back = { operation: 'rollback', oldBase64: old, expectedVersion, ...digests };
    expect(carryOut(back).data).toMatchObject({ status: 'rolled_back', sha256: sha256('old') });
    expect([text(at('notes')), names()]).toEqual(['old', ['notes']]);
    expect(facts()).toEqual(before);

    // Earlier versions of the program left the old text beside the file.
    carryOut(write('new'));
    makeOwn(at('.backup'), 'old', 0o600);
    const beside = { operation: 'rollback', backupPath: at('.backup'), ...digests };
    expect(carryOut(beside).data).toMatchObject({ status: 'rolled_back', sha256: sha256('old') });
  });

  test('what was approved holds for nothing that has taken its place since', () => {
    const [writing, creating] = [write('new'), { operation: 'create', path: at('fresh') }].map(bind);
    // Same text and same rights, so nothing but the file's own identity tells it from the approved
    // one.
    makeOwn(at('next'), 'old', 0o640);
    renameSync(at('next'), at('notes'));
    expect(run('execute', writing ?? {})).toMatchObject({ code: 'LOCAL_AGENT_FILE_CONFLICT' });
    // run takes cwdIdentity from the folder that is there now, so that fits the new one; the
    // conflict has to come from the parentIdentity that bind stored.
    renameSync(at(), join(folder, 'old work'));
    makeOwn(at());
    expect(run('execute', creating ?? {})).toMatchObject({ code: 'LOCAL_AGENT_FILE_CONFLICT' });
    expect(names()).toEqual([]);
  });

  test('a deletion needs a trash of its own, and makes none', () => {
    // 0o750 lets the group read the folder, which is enough for a refusal.
    chmodSync(trashed('files'), 0o750);
    expect(carryOut(remove)).toMatchObject({
      code: 'LOCAL_AGENT_CAPABILITY_UNAVAILABLE',
      outcomeUnknown: false,
    });
    rmSync(join(folder, '.local'), { recursive: true });
    expect(carryOut(remove)).toMatchObject({ code: 'LOCAL_AGENT_FILE_CONFLICT', outcomeUnknown: false });
    expect([existsSync(join(folder, '.local')), text(at('notes'))]).toEqual([false, 'old']);
  });

  test('the trash knows where a file came from', () => {
    const path = at('100% ~é');
    renameSync(at('notes'), path);
    expect(carryOut({ ...remove, path }).data).toEqual({ status: 'trashed', path });
    expect(names()).toEqual([]);
    const [head, place, date] = text(trashed(`info/${NONCE}.trashinfo`)).split('\n');
    // The percent sign and the space are escaped, the tilde stays, and é becomes its two UTF-8
    // bytes, C3 and A9.
    expect([head, place]).toEqual(['[Trash Info]', `Path=${at('100%25%20~%C3%A9')}`]);
    expect(date).toMatch(/^DeletionDate=\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d$/);
  });

  test.each<[code: string, request: Record<string, unknown>]>([
    ['FILE_CONFLICT', { operation: 'stat', path: 'missing' }],
    ['FILE_CONFLICT', { operation: 'create' }],
    ['FILE_CONFLICT', write('new', 'stale')],
    ['FILE_CONFLICT', { ...write('new'), expectedVersion: 'a'.repeat(64) }],
    ['DIRECTORY_INVALID', { operation: 'list' }],
    ['SECRET_FILE', { operation: 'read', path: '.env' }],
    ['DIRECTORY_INVALID', { operation: 'stat', path: '//tmp' }],
    ['DIRECTORY_INVALID', { operation: 'stat', path: '/tmp/../etc' }],
    ['DIRECTORY_INVALID', { operation: 'stat', cwdIdentity: 'a'.repeat(64) }],
    ['CAPABILITY_UNAVAILABLE', { ...remove, path: 'link' }],
    ['CAPABILITY_UNAVAILABLE', { operation: 'read', path: 'two names' }],
    ['CAPABILITY_UNAVAILABLE', { ...write('new'), path: 'two names' }],
    ['CAPABILITY_UNAVAILABLE', { ...write('new', '\0'), path: 'binary' }],
    ['CAPABILITY_UNAVAILABLE', { ...remove, path: 'long' }],
    ['PERMISSION_DENIED', { ...write('new'), path: 'protected' }],
    ['LIMIT_EXCEEDED', { operation: 'stat', path: `${'/a'.repeat(257)}/b` }],
  ])('refused with %s: %o', (code, request) => {
    makeOwn(at('.env'), '');
    makeOwn(at('binary'), '\0');
    makeOwn(at('long'), 'x'.repeat(MAX_CHANGED_BYTES + 1));
    // The refusal is expected for root too, whom the kernel would let write, so the program has to
    // go by the rights bits.
    makeOwn(at('protected'), 'old', 0o400);
    makeOwn(at('two names'), 'old');
    // A second hard link gives the file two names, and both reading and writing it are refused.
    linkSync(at('two names'), at('other name'));
    symlinkSync('notes', at('link'));
    makeOwn(at('real'));
    makeOwn(at('real/file'), '');
    symlinkSync('real', at('linked'));
    const { path = 'notes' } = request as { path?: string };
    // Absolute paths go in untouched, since join would tidy '//tmp' and '/tmp/../etc' before the
    // program could refuse them.
    const answer = run('prepare', { ...request, path: path.startsWith('/') ? path : at(path) });
    expect(answer).toEqual({ ok: false, code: `LOCAL_AGENT_${code}`, outcomeUnknown: false });
  });

  test('a folder is listed page by page, and a file read in parts', () => {
    makeOwn(at('.env'), 'x');
    symlinkSync('notes', at('link'));
    const page = (offset: number) => carryOut({ operation: 'list', path: at(), offset, limit: 2 }).data;
    // Three entries, two to a page: the first page ends at offset 2 with more to come, the second
    // at 3 with nothing left.
    const [first, second] = [page(0), page(2)];
    expect([first, second]).toMatchObject([
      { truncated: true, nextOffset: 2 },
      { truncated: false, nextOffset: 3 },
    ]);
    const entries = [first, second].flatMap(
      (data) => data?.entries as { name: string; kind: string; link?: string }[],
    );
    const kinds = entries.map(({ name, kind, link = '' }) => `${name}: ${kind} ${link}`).sort();
    expect(kinds).toEqual(['.env: file ', 'link: symlink notes', 'notes: file ']);

    const read = (offset: number) => carryOut({ operation: 'read', offset, limit: 2 }).data;
    // 'old' has three bytes: offset 0 gives 'ol', 2 gives the remaining 'd', and 3, the end of the
    // file, gives an empty part and no error.
    const parts = [0, 2, 3].map((offset) => atob(read(offset).bytesBase64 as string));
    expect(parts).toEqual(['ol', 'd', '']);
    const digests = ['notes', '.env'].map(
      (name) => carryOut({ operation: 'stat', path: at(name) }).data.sha256,
    );
    // The stat of a secret file succeeds but comes without a digest.
    expect(digests).toEqual([sha256('old'), undefined]);
  });

  const search = (request: object) =>
    carryOut({
      ...{
        operation: 'search',
        path: at(),
        query: 'old',
        mode: 'content',
        limit: 100,
        maxDepth: 8,
        encodings: ENCODINGS,
        ...request,
      },
    }).data as { matches: { path: string; line: number; preview: string }[] };

  test('a search finds lines and names, and tells what it has left out', () => {
    makeOwn(at('a/b'));
    makeOwn(at('node_modules'));
    makeOwn(at('node_modules/x'), 'old');
    // CR, form feed and U+2028 each end a line, and CRLF ends one and not two, so the long line is
    // number 4 and the last one number 5.
    makeOwn(at('a/one'), `1\r2\f3\u20284 ${'x'.repeat(5000)}old old\r\nold`);
    makeOwn(at('a/b/two'), 'old');
    makeOwn(at('binary'), 'old\0');
    makeOwn(at('a/first name'), 'old');
    linkSync(at('a/first name'), at('a/b/second name'));
    const found = search({ maxDepth: 2 });
    const notSearched = expect.arrayContaining([at('a/b'), at('a/first name')]);
    // The seven are notes, binary, a and node_modules, and inside a the entries b, one and 'first
    // name'. node_modules is not entered, and a/b/two lies below the depth of 2.
    expect(found).toMatchObject({ truncated: false, partial: false, scanned: 7, skipped: 2, notSearched });
    // The long line has 'old' twice but gives one match, and its preview is cut from 5009
    // characters to 3007.
    const lines = found.matches.map(({ path, line, preview }) => [path, line, preview.length]);
    expect(lines.sort()).toEqual([
      [at('a/one'), 4, 3007],
      [at('a/one'), 5, 3],
      [at('notes'), 1, 3],
    ]);
    expect(search({ path: at('a/b/two') }).matches).toMatchObject([
      { path: at('a/b/two'), line: 1, preview: 'old' },
    ]);
    expect(search({ limit: 1 })).toMatchObject({ truncated: true, matches: [{ line: expect.any(Number) }] });
    expect(search({ mode: 'name', query: 'tw' }).matches).toMatchObject([
      { path: at('a/b/two'), line: null, preview: null },
    ]);
  });

  test('a search reads long logs, also emptied ones, and names what it has not read', () => {
    makeOwn(at('logs'));
    makeOwn(at('logs/app.log'), `${'all is well\n'.repeat(300_000)}OutOfMemory`);
    // A log emptied while its writer keeps the old position starts with zero bytes like these.
    // They must not make it count as binary, though the zero in 'binary' above keeps that file out
    // of the matches.
    makeOwn(at('logs/emptied.log'), `${'\0'.repeat(200_000)}a\nOutOfMemory`);
    makeOwn(at('logs/app.log.2.gz'), 'OutOfMemory');
    const { matches, ...found } = search({ path: at('logs'), query: 'OutOfMemory' });
    const preview = 'OutOfMemory';
    expect(matches.toSorted((one, other) => one.line - other.line)).toMatchObject([
      { path: at('logs/emptied.log'), line: 2, preview },
      { path: at('logs/app.log'), line: 300_001, preview },
    ]);
    expect(found).toMatchObject({ skipped: 0, notSearched: [at('logs/app.log.2.gz')] });
  });

  test('a word is found in whatever encoding its file is', () => {
    // "营业时间" in GBK, "Öffnung" as Windows has it.
    for (const [name, hex] of [
      ['gbk', 'd3aad2b5cab1bce4'],
      ['latin', 'd666666e756e67'],
    ] as const)
      writeFileSync(at(name), Buffer.from(`0a${hex}`, 'hex'));
    for (const [name, query] of [
      ['gbk', '营业时间'],
      ['latin', 'Öffnung'],
    ] as const)
      expect(search({ query }).matches).toMatchObject([{ path: at(name), line: 2, preview: query }]);
    // "配置" in GBK.
    const old = Buffer.concat([Buffer.from(`${at()}/`), Buffer.from('c5e4d6c3', 'hex')]);
    // The path is a Buffer because these bytes are not valid UTF-8 and would not survive as a
    // string.
    writeFileSync(old, '');
    const named = search({ query: '配置', mode: 'name' }).matches.map(({ path }) => bytesOfText(path));
    expect(named).toEqual([old]);
  });

  test('secrets are the same files on both sides', () => {
    const secrets = [
      '.env',
      '.ENV.local',
      '.npmrc',
      'id_rsa',
      'my_key',
      'a.PEM',
      '.ssh/x',
      'Secrets/y.yml',
      'Passwords.csv',
      '密码.txt',
      '.envy/.env.',
    ];
    const others = [
      '.envy/z',
      'env',
      'id_rsa.pub',
      'a.pem.txt',
      'key',
      'x.keys',
      'private.txt',
      'credentials2',
      'Secrets/y.ts',
    ];
    for (const name of [...secrets, ...others]) {
      makeOwn(dirname(at(name)));
      makeOwn(at(name), '');
    }
    const found = search({ mode: 'name', query: '' }).matches.map(({ path }) => path);
    const all = readdirSync(at(), { recursive: true }).map((name) => at(String(name)));
    // The program and isSensitiveFilePath decide separately; this fails as soon as one of them
    // calls a file secret that the other does not.
    expect(found.sort()).toEqual(all.filter((path) => !isSensitiveFilePath(path)).sort());
    expect(found).not.toContain(at('.ssh'));
    // Without this, both sides could agree on hiding too much and the comparison above would still
    // pass.
    expect(found).toEqual(expect.arrayContaining(others.map((name) => at(name))));
  });

  test('a folder that is replaced before it is searched is not looked into', () => {
    makeOwn(join(folder, 'theirs'));
    makeOwn(join(folder, 'theirs/file'), 'old');
    makeOwn(at('sub'));
    const request = {
      operation: 'search',
      path: at('sub'),
      query: 'old',
      mode: 'content',
      limit: 9,
      maxDepth: 8,
      encodings: ENCODINGS,
    };
    const [from, to] = [join(folder, 'theirs'), at('sub')].map((path) => JSON.stringify(path));
    // rmdir works because 'sub' is still empty. The folder that takes its place holds a match, so
    // looking into it would show in the result.
    const python = `os.rmdir(${to}); os.rename(${from}, ${to})`;
    const { data } = run('execute', bind(request), { steps: ['search_tree'], nth: 1, python });
    // The conflict stands inside a successful answer: the search counts as partial and names the
    // folder it left out.
    const failures = [{ path: at('sub'), code: 'LOCAL_AGENT_FILE_CONFLICT' }];
    expect(data).toMatchObject({ matches: [], partial: true, failures });
  });
});
