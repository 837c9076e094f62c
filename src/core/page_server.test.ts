/*
 * Starts real page servers on a small folder in the temporary directory and checks what they
 * answer over HTTP. The folder is made once and shared by the tests, which only read it. request()
 * sends a path as it is written, and occupy() plays another program that holds a port.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { get } from 'node:http';
import { createServer, type Server } from 'node:net';
import { networkInterfaces, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { freePort } from '../../test/peers/free_port';
import { startPageServer } from './page_server';

const addresses = Object.values(networkInterfaces()).flatMap((all) => all ?? []);
/**
 * ::1 is tried only where the machine has it, since the server does without the second address
 * there.
 */
const loopback = ['127.0.0.1', ...(addresses.some(({ address }) => address === '::1') ? ['::1'] : [])];

let parent: string;
let folder: string;

beforeAll(() => {
  parent = mkdtempSync(join(tmpdir(), 'kv-page-'));
  folder = join(parent, 'web');
  mkdirSync(join(folder, 'assets'), { recursive: true });
  writeFileSync(join(folder, 'index.html'), 'the page');
  writeFileSync(join(folder, 'assets/a b.js'), 'script');
  writeFileSync(join(folder, 'notes'), 'no extension');
  // Lies beside the served folder and not in it, so an answer with this text would mean that a
  // path had led outside.
  writeFileSync(join(parent, 'secret.txt'), 'secret');
});
afterAll(() => rmSync(parent, { recursive: true }));

/** Sends the path unchanged; `fetch` would normalise it first. */
function request(port: number, path: string, host = '127.0.0.1'): Promise<(string | number | undefined)[]> {
  return new Promise((resolve, reject) => {
    get({ host, port, path }, (response) => {
      // Takes only the first chunk, which is enough for these short files. An empty body would
      // give no chunk, and the promise would stay open.
      response.setEncoding('utf8').once('data', (body) => {
        resolve([response.statusCode, response.headers['content-type'], body]);
      });
    }).once('error', reject);
  });
}

function occupy(port: number, host: string): Promise<Server> {
  const server = createServer();
  return new Promise((resolve, reject) => {
    server.once('error', reject).listen(port, host, () => resolve(server));
  });
}

test('who asks too early waits for the opening', async () => {
  let open = () => {};
  const opening = new Promise<void>((resolve) => {
    open = resolve;
  });
  const port = await startPageServer(folder, 0, opening);
  const answer = request(port, '/');
  const later = new Promise((resolve) => setTimeout(resolve, 100, 'still waiting'));
  expect(await Promise.race([answer, later])).toBe('still waiting');
  open();
  expect(await answer).toEqual([200, 'text/html', 'the page']);
});

test('every path is a file of the page or the page itself', async () => {
  const port = await startPageServer(folder);
  // These reach the page in different ways. /assets is a folder and not a file, /% can't be
  // decoded and becomes index.html, and in /%2e%2e/secret.txt the URL parser drops the step
  // upwards, which leaves a file that isn't in the folder.
  for (const path of [
    '/',
    '/index.html',
    '/ftp?from=x',
    '/assets',
    '/%2e%2e/secret.txt',
    '/../secret.txt',
    '/%',
    '/%00',
  ])
    expect(await request(port, path), path).toEqual([200, 'text/html', 'the page']);
  expect(await request(port, '/assets/a%20b.js')).toEqual([200, 'text/javascript', 'script']);
  expect(await request(port, '/notes')).toEqual([200, 'text/plain', 'no extension']);
  for (const host of loopback) expect(await request(port, '/', host)).toEqual([200, 'text/html', 'the page']);
  const outside = addresses.find(({ internal, family }) => !internal && family === 'IPv4');
  // The server listens on the loopback addresses only, so the machine's own network address
  // refuses the connection.
  if (outside) await expect(request(port, '/', outside.address)).rejects.toThrow('ECONNREFUSED');
});

test('the browser looks up no name of a link before a click', async () => {
  const { headers } = await fetch(`http://127.0.0.1:${await startPageServer(folder)}/agent`);
  expect(headers.get('X-DNS-Prefetch-Control')).toBe('off');
});

test('a port that a stranger holds on either loopback address is never ours', async () => {
  for (const host of loopback) {
    const port = await freePort();
    const stranger = await occupy(port, host);
    const ours = await startPageServer(folder, port);
    expect(ours).not.toBe(port);
    expect(await request(ours, '/', host)).toEqual([200, 'text/html', 'the page']);
    stranger.close();
    expect(await startPageServer(folder, port)).toBe(port);
  }
});
