/*
 * Checks `file_read` from both ends: against real SSH servers, and by handing made-up script
 * output to `parseReadOutput`. The server tests cover the login shells, odd file names, paging and
 * the paths that must be refused. The parser tests need no server and cover what is hard to bring
 * about with one, such as a file that grows during the read. The records that the tools need are
 * opened once for all tests and closed at the end.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { callTool, lookFirst, saveServer } from '../../../../../test/peers/agent_tools';
import { type Handles, openHandles } from '../../../../../test/peers/handles';
import { type SshServer, startSshServer } from '../../../../../test/peers/sshd';
import { sha256 } from '../../../../common/digest';
import type { AgentResourceRef } from '../../../../types/agent_resource';
import { fileSearchTool, fileTailTool } from './file_excerpts';
import { fileReadTool, parseReadOutput } from './file_read';

let handles: Handles;
beforeAll(() => {
  handles = openHandles();
});
afterAll(() => handles.close());

// The command passes through the login shell of the account, and fish and tcsh have a syntax of
// their own, so each shell gets its own server.
describe.each(['/bin/sh', '/bin/bash', '/usr/bin/zsh', '/usr/bin/fish', '/bin/tcsh'])('for %s', (shell) => {
  let server: SshServer;
  let host: AgentResourceRef;
  beforeAll(async () => {
    server = await startSshServer({ shell });
    host = saveServer(server);
  });
  afterAll(() => server.stop());

  test('a text comes back whole, page by page, whatever its name', async () => {
    // Each line takes 22 bytes, 44,000 in all, so at least three pages of 16,000 bytes are needed
    // and pages end in the middle of a line.
    const text = '这是一行日志。\n'.repeat(2000);
    const path = join(server.home, '它\'s "odd" \\\' $(id) `id` *');
    writeFileSync(path, text);
    let read = '';
    for (let offset = 0, eof = false; !eof; ) {
      const { data } = await callTool(fileReadTool, { path, offset }, [host]);
      const page = data as ReturnType<typeof parseReadOutput>;
      // Without progress the loop would never end, so a page that stands still fails here.
      expect(page.nextOffset).toBeGreaterThan(offset);
      read += page.content;
      ({ nextOffset: offset, eof } = page);
    }
    expect(read).toBe(text);
  });
});

test('the last page of a long table hides what the heading on its first page calls secret', async () => {
  const server = await startSshServer();
  const path = join(server.home, 'export');
  writeFileSync(path, `name,url,username,password\n${'shop,https://shop/,me,hunter2\n'.repeat(500)}`);
  // The heading takes 27 bytes and each row 30, so offset 9005 lies 8 bytes into a row, far from
  // the heading. The remaining 6022 bytes fit on one page.
  const { data } = await callTool(fileReadTool, { path, offset: 9005 }, [saveServer(server)]);
  const { content } = data as ReturnType<typeof parseReadOutput>;
  // The first line may be the rest of a cut row. Every row after it must be complete and have its
  // password masked.
  expect(content).toMatch(/^(\S*\n)?(shop,https:\/\/shop\/,me,\[redacted\]\n)+$/);
  await server.stop();
});

test('only a regular file is read, under its own name', async () => {
  const server = await startSshServer();
  const host = saveServer(server);
  const at = (name: string) => join(server.home, name);
  writeFileSync(at('file'), 'text');
  symlinkSync(at('file'), at('link'));
  symlinkSync(server.home, at('home'));
  symlinkSync('/nowhere', at('dangling'));
  // Opening a pipe without a writer would block, so it has to be refused before it is opened for
  // reading.
  execFileSync('mkfifo', [at('pipe')]);
  mkdirSync(at('locked'));
  writeFileSync(at('locked/file'), '');
  // With mode 0 the folder can still be seen from outside, but nothing in it can be reached. That
  // is why `locked` is refused as no regular file and `locked/file` for lack of permission.
  chmodSync(at('locked'), 0);
  const read = (path: string) => callTool(fileReadTool, { path }, [host]);
  for (const [name, exitCode, error] of [
    ['link', 65, `路径经过符号链接，请改用真实路径：${at('file')}`],
    ['dangling', 66, '文件不存在'],
    ['home/file', 65, `路径经过符号链接，请改用真实路径：${at('file')}`],
    ['none', 66, '文件不存在'],
    ['locked/file', 77, '没有权限访问该路径'],
    ['locked', 65, '只能读取普通文件'],
    ['pipe', 65, '只能读取普通文件'],
  ] as const) {
    // The name is compared along with the answer so that a failure tells which case it was.
    expect([name, await read(at(name))]).toMatchObject([
      name,
      { ok: false, error: expect.stringContaining(error), data: { exitCode } },
    ]);
    // Nobody is asked about it.
    for (const tool of [fileReadTool, fileTailTool, fileSearchTool])
      if (tool !== fileSearchTool || name !== 'locked')
        await expect(lookFirst(tool, { path: at(name), query: 'x' }, [host])).rejects.toThrow(error);
  }
  // A search also takes folders, so here the refusal is about permission and not about the kind of
  // file.
  await expect(lookFirst(fileSearchTool, { path: at('locked'), query: 'x' }, [host])).rejects.toThrow('权限');
  // One locked folder further down must not keep the home folder from being searched.
  expect(await lookFirst(fileSearchTool, { path: server.home, query: 'x' }, [host])).toBeDefined();
  expect(await read(at('file'))).toMatchObject({
    ok: true,
    data: { content: 'text', eof: true, sha256: sha256('text') },
  });
  // The folder gets its rights back before the server stops, since its owner can't list or empty
  // it with mode 0.
  chmodSync(at('locked'), 0o700);
  await server.stop();
});

/**
 * Builds what the script prints on the server, so the numbers can contradict the content on
 * purpose.
 */
const printed = (size: number, offset: number, limit: number, base64: string) =>
  `size=${size}\noffset=${offset}\nlimit=${limit}\ncontent_base64=${base64}\n`;
const base64 = (text: string | number[] | Buffer) => Buffer.from(text as string).toString('base64');

// `nextOffset` counts only bytes that were decoded. The cut log has 21 bytes: two left over from a
// character, six whole characters and one byte of the next, so reading goes on at 20. In the case
// of the secret, 32 bytes arrive for offset 15: the first 15, `password=hunter`, only tell what
// follows, and the other 17 are the page. The grown file fills its limit of 3, so more may follow;
// the shortened one ends at 3 of 9 bytes and isn't taken for complete.
test.each<[string, string, object]>([
  [
    'a whole file',
    printed(13, 0, 100, base64('配置正常\n')),
    { content: '配置正常\n', nextOffset: 13, eof: true },
  ],
  ['an empty one', printed(0, 0, 100, ''), { content: '', bytesRead: 0, eof: true }],
  ['nothing past the end', printed(4, 9, 100, ''), { content: '', nextOffset: 9, eof: true }],
  [
    'a cut character',
    printed(4, 0, 3, base64([0x41, 0xe4, 0xb8])),
    { content: 'A', nextOffset: 1, eof: false },
  ],
  [
    'a log with broken characters, up to the one that is cut',
    printed(99, 0, 21, base64(Buffer.from('启动失败，请重试').subarray(1, 22))),
    { content: '\ufffd\ufffd动失败，请重', nextOffset: 20, eof: false },
  ],
  [
    'no end of a secret that begins ahead of it',
    printed(36, 15, 100, base64('password=hunter2hunter2\nport=80\n')),
    { content: expect.not.stringContaining('hunter2'), bytesRead: 17, eof: false },
  ],
  // Files of /proc are read like this, too: they say that they are empty.
  ['a file that has grown', printed(2, 0, 3, base64('abc')), { nextOffset: 3, eof: false }],
  ['one that was cut short', printed(9, 0, 9, base64('abc')), { nextOffset: 3, eof: false }],
])('a page holds %s', (_, output, page) => {
  expect(parseReadOutput(output)).toMatchObject({ encoding: 'utf8', ...page });
});

test('a page is read in the encoding that is asked for', () => {
  // "中文" in GBK, which is "ÖÐÎÄ" as well.
  const output = printed(5, 0, 5, base64([0xd6, 0xd0, 0xce, 0xc4, 0xff]));
  // The last byte, ff, is `ÿ` here but can't begin a character in GB18030. Even so, the asked
  // encoding is kept and the text ahead of that byte is read.
  expect(parseReadOutput(output, 'windows-1252')).toMatchObject({ content: 'ÖÐÎÄÿ' });
  expect(parseReadOutput(output, 'gb18030')).toMatchObject({ content: expect.stringMatching(/^中文/) });
});

// Each output breaks one rule. `printed` already ends with the one line break that is allowed, 2
// ** 60 can't be held exactly as a number, `YQ=` lacks a padding sign, and `YWJj` holds three
// bytes where the limit is two.
test.each([
  ['something else', 'size=1', '无法解析远程文件内容'],
  ['more lines', `${printed(1, 0, 9, 'YQ==')}\n`, '无法解析远程文件内容'],
  ['a huge size', printed(2 ** 60, 0, 9, 'YQ=='), '远程文件元数据超出支持范围'],
  ['a cut output', printed(1, 0, 9, 'YQ='), '远程文件 Base64 内容不合法'],
  ['too much', printed(3, 0, 2, 'YWJj'), '远程文件返回内容超过限制'],
  ['no text', printed(3, 0, 9, base64('a\0b')), '远程文件包含二进制内容'],
])('%s is refused', (_, output, refusal) => {
  expect(() => parseReadOutput(output)).toThrow(refusal);
});
