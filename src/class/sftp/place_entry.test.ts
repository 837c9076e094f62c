import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openFileSession } from '../../../test/peers/file_session';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { type SshServer, startSshServer } from '../../../test/peers/sshd';
import type { RemoteFiles } from '../server/remote_files';
import { placeEntry } from './place_entry';
import type { SftpSession } from './session';

let handles: Handles;
let server: SshServer;
let session: SftpSession;
beforeAll(async () => {
  handles = openHandles();
  server = await startSshServer();
  session = await openFileSession(server);
});
afterAll(async () => {
  session.disconnect();
  await server.stop();
  handles.close();
});

function make(root: string, files: Record<string, string>): void {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(join(root, name, '..'), { recursive: true });
    writeFileSync(join(root, name), text, { mode: 0o640 });
  }
}

test.each(['copy', 'cut'] as const)(
  '%s: a folder merges into the one that has its name',
  async (operation) => {
    const [sourcePath, targetPath] = [
      join(server.home, operation, 'site'),
      join(server.home, operation, 'to/site'),
    ];
    make(sourcePath, { index: 'new', 'inner/file': 'new', 'fresh/file': 'new' });
    make(targetPath, { index: 'old', 'inner/theirs': 'kept', 'uploads/picture': 'kept', log: '' });
    execFileSync('chown', ['-R', '--reference', server.home, join(server.home, operation)]);
    const place = () =>
      placeEntry(session.files as RemoteFiles, session, {
        operation,
        sourcePath,
        targetPath,
        allowOverwrite: true,
      });
    const whileWriting = async (name: string, work: () => Promise<void>) => {
      const writing = setInterval(() => appendFileSync(join(targetPath, name), 'more'), 2);
      await work().finally(() => clearInterval(writing));
    };
    if (operation === 'copy') {
      // Somebody works on what would be replaced.
      await whileWriting('index', () =>
        expect(place()).rejects.toMatchObject({ code: 'target-changed', targetCommitted: false }),
      );
      expect(readFileSync(join(targetPath, 'index'), 'utf8')).toMatch(/^old/);
    }
    await whileWriting('log', place);
    const textOf = (name: string) => readFileSync(join(targetPath, name), 'utf8');
    expect(['index', 'inner/file', 'fresh/file'].map(textOf)).toEqual(['new', 'new', 'new']);
    expect(['inner/theirs', 'uploads/picture'].map(textOf)).toEqual(['kept', 'kept']);
    expect(textOf('log')).toMatch(/^more/);
    expect(statSync(join(targetPath, 'index')).mode & 0o777).toBe(0o640);
    expect(existsSync(sourcePath)).toBe(operation === 'copy');
    const left = [join(targetPath, '..'), targetPath].flatMap((path) => readdirSync(path));
    expect(left.filter((name) => name.startsWith('.kv-'))).toEqual([]);
  },
);
