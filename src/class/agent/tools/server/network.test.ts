import { rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { ServerFiles } from '../../../../../test/peers/agent_files';
import { freePort } from '../../../../../test/peers/free_port';
import { shareServer } from '../../../../../test/peers/shared_server';
import { buildNetworkProbeCommand, networkProbeTool, networkStatusTool, portListTool } from './network';

let server: ServerFiles;
const requests: (string | undefined)[] = [];
/**
 * The answer is an error with a body, so a test can show that status 500 still counts as reached
 * and that the body stays out of the output.
 */
const web = createServer((request, response) => {
  requests.push(request.url);
  response.writeHead(500, { location: '/elsewhere' }).end('secret');
});
let port: number;
// Port 0 lets the system choose a free port, which is known only once the server listens.
shareServer(ServerFiles.start, async (started) => {
  server = started;
  await new Promise<void>((listening) => web.listen(0, '127.0.0.1', listening));
  ({ port } = web.address() as AddressInfo);
});
afterAll(() => web.close());

test('open ports and the connections of a server are listed', async () => {
  // Only the port of this test is listed: on a busy machine it may be one that the answer has no room for.
  for (const command of ['ss', 'netstat'])
    server.replaceCommand(command, `PATH=\${PATH#*:}; ${command} "$@" | grep ':${port} '`);
  const listening = expect.stringContaining(`127.0.0.1:${port}`);
  expect(await server.call(portListTool, {})).toMatchObject({ ok: true, data: { stdout: listening } });
  // With `ss` failing, the `||` in the command goes on to `netstat`, which must show the same
  // port.
  server.replaceCommand('ss', 'exit 127');
  expect(await server.call(portListTool, {})).toMatchObject({ ok: true, data: { stdout: listening } });

  const status = await server.call(networkStatusTool, {});
  expect(status).toMatchObject({
    ok: true,
    data: { stdout: expect.stringMatching(/^## addresses\nlo .*127/) },
  });
  expect(String(status.data.stdout).match(/^## .*/gm)).toEqual(['## addresses', '## routes', '## dns']);
});

test('a server without the programs for it says which one is missing', async () => {
  const bare = await ServerFiles.startSmall();
  for (const [tool, program] of [
    [portListTool, 'netstat'],
    [networkStatusTool, 'ifconfig'],
  ] as const) {
    // The program deleted here is the fallback. The first choice has its errors sent to /dev/null,
    // so the message that reaches the caller is the fallback's.
    rmSync(join(bare.commands, program));
    expect(await bare.call(tool, {})).toMatchObject({
      ok: false,
      error: expect.stringMatching(`${program}.*not found`),
    });
  }
  await bare.stop();
});

test('a probe sends one request, whatever the account has set up, and any answer counts', async () => {
  // If curl read this file, it would ask for a second address, and `requests` would hold
  // `/asked-by-nobody` too.
  writeFileSync(
    join(server.server.home, '.curlrc'),
    `url = http://127.0.0.1:${port}/asked-by-nobody\nlocation\n`,
  );
  // With curl's globbing on, `[1-3]{a,b}` would stand for 3 × 2 = 6 addresses. The quote and `$(`
  // would break out of a word that is not quoted for the shell.
  const path = "/health[1-3]{a,b}?q='$(id)";
  const probe = { mode: 'http', host: ' 127.0.0.1 ', port, scheme: 'http', path };
  const { ok, data } = await server.call(networkProbeTool, probe);
  expect([ok, data.host, data.path]).toEqual([true, '127.0.0.1', path]);
  expect((data.execution as { stdout: string }).stdout).toMatch(
    /^http_code=500\nremote_ip=127.0.0.1\ntime_total=[\d.]+\n$/,
  );
  expect(requests).toEqual([path]);
});

test('what can not be reached is a failure with its reason', async () => {
  const closed = await freePort();
  const host = '127.0.0.1';
  // The `dns` row with port -1 succeeds because that mode returns before port and path are looked
  // at. Where `said` is undefined, the result must have no error.
  for (const [probe, ok, said] of [
    [{ mode: 'tcp', host, port }, true, undefined],
    [{ mode: 'tcp', host, port: closed }, false, 'Connection refused'],
    [{ mode: 'http', host, port: closed }, false, /curl: \(7\)/],
    [{ mode: 'dns', host: 'localhost', port: -1, path: 'x' }, true, undefined],
    // If the name server is busy, the lookup gives up.
    [{ mode: 'dns', host: 'no-such-host.invalid' }, false, /域名解析不到地址|没有响应/],
  ] as const) {
    const result = await server.call(networkProbeTool, probe);
    expect([probe, result.ok, result.error]).toEqual([probe, ok, said && expect.stringMatching(said)]);
  }
});

test('a probe goes where it was meant to, or nowhere', () => {
  const { command, ...probe } = buildNetworkProbeCommand({
    mode: 'http',
    host: '2001:db8::1',
    scheme: 'http',
  });
  expect(command).toContain("-- 'http://[2001:db8::1]:80/'");
  expect(probe).toEqual({
    mode: 'http',
    host: '2001:db8::1',
    port: 80,
    scheme: 'http',
    path: '/',
    timeoutSeconds: 5,
  });
  // Without a scheme the port decides: 80 and 3000 give http, 8443 gives https, and no port at all
  // gives https.
  const schemeOf = (port?: number) => buildNetworkProbeCommand({ mode: 'http', host: 'a', port }).scheme;
  expect([80, 3000, 8443, undefined].map(schemeOf)).toEqual(['http', 'http', 'https', 'https']);
  // Each row overrides one part of a valid probe. The lengths and numbers lie just past their
  // limits: 254 characters for a host of at most 253, 16 seconds for at most 15.
  for (const [fields, refusal] of [
    [{ mode: 'ping' }, '网络探测模式不受支持'],
    ...['a; id', '-a', ':1', 'a..b', 'a'.repeat(254), '', 1].map((host) => [
      { host },
      '网络探测主机名或 IP 不合法',
    ]),
    [{ mode: 'tcp' }, 'port必须是 1 到 65535 之间的整数'],
    [{ timeoutSeconds: 16 }, 'timeoutSeconds必须是 1 到 15 之间的整数'],
    [{ path: 'health' }, 'HTTP 探测路径不合法'],
    [{ path: '/a\nb' }, 'HTTP 探测路径不合法'],
  ] as [object, string][])
    expect(() => buildNetworkProbeCommand({ mode: 'http', host: 'a.example', ...fields })).toThrow(refusal);
});
