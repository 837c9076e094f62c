/*
 * Runs copies of the built program and checks how they update, restart into a newer version,
 * report load errors and fall back from a version that fails. Each test starts with a fresh home
 * folder that holds version 3.2.0 as build 1; a second build is laid beside it or served as a
 * signed archive. In a copy, `dist/current` names the build to run and `dist/next` the one to try.
 * The tests share the display, while processes and folders are cleared after each.
 */
import { spawn, spawnSync } from 'node:child_process';
import { createHash, generateKeyPairSync, sign } from 'node:crypto';
import {
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { basename, join, resolve } from 'node:path';
import { create } from 'tar';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { signedText } from '../../src/class/app_update/feed';
import { CloudService } from '../peers/cloud_service';
import { freePort } from '../peers/free_port';
import { removeFolder } from '../remove_folder';
import { findBarriers } from './accessibility';
import { answerDialog } from './desktop_dialog';
import { label } from './label';
import { type Display, nextPage, openDisplay, type Program, startProgram } from './program';

const project = resolve(import.meta.dirname, '../..');
/**
 * The first line is the path to Node, the second the name of the build's folder below `dist`,
 * which is what gets copied.
 */
const [, built = ''] = readFileSync(join(project, 'dist/current'), 'utf8').split('\n');
/**
 * The public half replaces the key in each copy and the private half signs the served release, so
 * a copy accepts what is signed here.
 */
const { publicKey, privateKey } = generateKeyPairSync('ed25519');

let display: Display;
let home: string;
let copy: string;
beforeAll(async () => {
  display = await openDisplay();
});
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'kv-builds-'));
  copy = join(home, 'program');
  makeCopy(copy, '1', '3.2.0');
  // Vitest runs the returned function after the test. The processes must be ended first, since
  // their ids are read from file names in the folder that is then removed.
  return () => {
    endRuns();
    removeFolder(home);
  };
});
afterAll(() => display.close());

/** As a release is unpacked, with the way to Node in place of a hundred megabytes. */
function makeCopy(at: string, build: string, version: string): void {
  const folder = join(at, 'dist', build);
  // Not the names of those that run from it: they are ended with this copy's own.
  const isPart = (path: string) => !/^run-\d+$/.test(basename(path));
  cpSync(join(project, 'dist', built), folder, { recursive: true, filter: isPart });
  for (const part of ['bin', 'scripts/replace_installation.mjs'])
    cpSync(join(project, part), join(at, part), { recursive: true });
  // `exec` puts Node in the shell's place under the same process id, so signals sent to that id
  // reach the program itself.
  writeFileSync(join(folder, 'node'), `#!/bin/sh\nexec '${process.execPath}' "$@"\n`, { mode: 0o755 });
  // The build copied last becomes the current one. A test that wants build 2 merely waiting has to
  // write build 1 back afterwards.
  writeFileSync(join(at, 'dist/current'), entry(build));
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ version }));
  const key = publicKey.export({ type: 'spki', format: 'pem' });
  writeFileSync(join(folder, 'resources/update_key.pem'), key);
}

/**
 * For build 2 this gives `dist/2/node` and `2`, each on its own line, the form that is read from
 * `dist/current` above.
 */
const entry = (build: string) => `dist/${build}/node\n${build}\n`;
const current = () => readFileSync(join(copy, 'dist/current'), 'utf8');
const version = async (program: Program) => (await nextPage(program)).evaluate(() => window.update.version());

/** Those that the program has started by itself are nobody's children. */
function endRuns(): void {
  for (const name of readdirSync(join(copy, 'dist'), { recursive: true }).map(String)) {
    // A name such as `1/run-4711` gives the id 4711. Other names give no id and are passed over.
    const [, pid] = /^\d+\/run-(\d+)$/.exec(name) ?? [];
    try {
      if (pid) process.kill(Number(pid), 'SIGKILL');
    } catch {
      // It had ended by itself.
    }
  }
}

/**
 * Packs a folder as a release and serves it with its signed record. The archive has one path, and
 * any other request is answered with the record, so the address returned works as the feed
 * whatever path is asked for.
 */
async function serveRelease(release: string): Promise<string> {
  const file = join(home, 'release.tar.gz');
  await create({ gzip: { level: 1 }, cwd: release, file }, ['.']);
  const archive = readFileSync(file);
  const sha512 = createHash('sha512').update(archive).digest('hex');
  const record = { version: '3.10.0', file: 'release.tar.gz', size: archive.length, sha512 };
  // Ed25519 hashes the text itself, so no digest is named. What gets signed is the text that
  // `signedText` makes of the record, not the JSON that is sent.
  const signature = sign(null, Buffer.from(signedText(record)), privateKey).toString('base64');
  const server = createServer((request, response) => {
    response.end(request.url === '/release.tar.gz' ? archive : JSON.stringify({ ...record, signature }));
  });
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  // The server is left open until the tests are over, and must not keep their process alive.
  server.unref();
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test('an update brings the window back as the new version, and takes nothing from another one', async () => {
  makeCopy(join(home, 'release'), '2', '3.10.0');
  const service = new CloudService();
  service.releases = [{ version: '3.10.0', createdAt: 1_767_000_000, changelog: '' }];
  const env = { KV_TERM_CLOUD: await service.listen() };
  // The feed has to be in place before either program starts and can ask for it.
  service.feed = await serveRelease(join(home, 'release'));
  // Both programs run from the same copy, and the second one updates it. The first must still load
  // its page as 3.2.0 after a reload, although `dist/current` names build 2 by then.
  const other = await startProgram({ copy, display, env });
  const program = await startProgram({ copy, display, home, env });
  // Its answer can come after its end.
  await program.page.evaluate(() => void window.update.start());
  expect(await program.ended).toBe(0);
  // The program that was started has ended, so the page found here belongs to the one that took
  // its place.
  expect(await version(program)).toMatchObject({ data: '3.10.0' });
  await expect.poll(current).toBe(entry('2'));
  await other.page.reload();
  expect(await other.page.evaluate(() => window.update.version())).toMatchObject({ data: '3.2.0' });
  await other.stop();
  service.close();
});

test('whoever starts a newer version while the window is open is offered a restart, which brings it', async () => {
  const program = await startProgram({ copy, display, home });
  makeCopy(copy, '2', '3.10.0');
  // `makeCopy` has just made build 2 current. This turns it back, so that build 2 only waits as
  // the next one.
  writeFileSync(join(copy, 'dist/current'), entry('1'));
  writeFileSync(join(copy, 'dist/next'), entry('2'));
  // This start uses the data folder of the open window and is awaited to its end, so it must hand
  // over to that window and not stay as a second program.
  await display.run(join(copy, 'bin/kv-term'), `--data-dir=${program.dataDir}`);
  const restart = program.page.getByRole('button', { name: label('word.restart') });
  await restart.waitFor();
  expect(await findBarriers(program.page)).toEqual([]);
  await restart.click();
  expect(await program.ended).toBe(0);
  expect(await version(program)).toMatchObject({ data: '3.10.0' });
});

test('what keeps the program from being loaded is said in words, with what helps', async () => {
  // The environment given to the launcher below replaces the whole of the test's own, so it has no
  // `DISPLAY` either.
  const tools = join(home, 'tools');
  mkdirSync(tools);
  symlinkSync('/usr/bin/readlink', join(tools, 'readlink'));
  // Without a dialog program the console has to do.
  const start = () =>
    spawnSync(join(copy, 'bin/kv-term'), [`--data-dir=${home}/data`], {
      env: { HOME: home, PATH: tools },
      encoding: 'utf8',
    });
  // Here Node runs and the program fails on a missing module; further down Node itself fails. The
  // two cases ask for different advice, and both must end with status 1.
  rmSync(join(copy, 'dist/1/node_modules/better-sqlite3'), { recursive: true });
  expect(start()).toMatchObject({
    status: 1,
    stderr: expect.stringMatching(/请重新安装适合此系统的版本.*\nCannot find module 'better-sqlite3'/),
  });
  writeFileSync(join(copy, 'dist/1/node'), '#!/bin/sh\necho "GLIBC_9 not found" >&2\nexit 1\n');
  expect(start()).toMatchObject({
    status: 1,
    stderr: expect.stringMatching(/请重新安装 Node\.js.*GLIBC_9 not found/s),
  });
});

// Each row has the words for the title, the files of build 2 to spoil, their new content and the
// reason expected on stderr. A bare exit leaves no message, so the program has to supply a
// sentence; a thrown error is passed on in its own words.
test.each([
  ['ends before its window', /^main-/, 'process.exit(1)', '新版本没有打开窗口就退出了。'],
  ["can't be loaded", /^start\.cjs$/, 'throw new Error("unfit")', 'unfit'],
])(
  'a version that %s gives way to the one that has worked, and is not tried again',
  async (_case, file, text, reason) => {
    makeCopy(copy, '2', '3.10.0');
    writeFileSync(join(copy, 'dist/current'), entry('1'));
    writeFileSync(join(copy, 'dist/next'), entry('2'));
    const main = join(copy, 'dist/2/main');
    for (const name of readdirSync(main).filter((one) => file.test(one)))
      writeFileSync(join(main, name), text);
    const inspectPort = await freePort();
    const program = spawn(
      join(copy, 'bin/kv-term'),
      [`--data-dir=${home}/data`, `--inspect-page=${inspectPort}`],
      {
        env: { ...process.env, HOME: home, DISPLAY: display.name },
      },
    );
    let output = '';
    program.stderr.on('data', (part) => {
      output += part;
    });
    // A page can be reached only once the fallback has opened its window, so the checks below see
    // the state after the failed try.
    const page = await nextPage({ inspectPort, refused: [] });
    expect(await page.evaluate(() => window.update.version())).toMatchObject({ data: '3.2.0' });
    // With `dist/next` gone, a later start has no reason to try build 2 again.
    expect(readdirSync(join(copy, 'dist'))).not.toContain('next');
    await expect.poll(() => output).toContain(reason);
    // Nothing here stops the program that fell back; `endRuns` does so after the test.
    await answerDialog(display, '新版本无法启动', 'key Return');
  },
);
