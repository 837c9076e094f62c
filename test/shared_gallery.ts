/** The gallery of widgets, built once for all tests of a run, as soon as the first of them wants it. */
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build, preview } from 'vite';

interface BuiltGallery {
  address: string;
  close(): Promise<void>;
}

export default async function shareGallery(): Promise<() => Promise<void>> {
  let built: Promise<BuiltGallery> | undefined;
  const service = createServer((_, response) => {
    built ??= buildGallery();
    built.then(
      ({ address }) => response.end(address),
      (error) => response.writeHead(500).end(String(error)),
    );
  });
  await once(service.listen(0, '127.0.0.1'), 'listening');
  process.env.KV_TEST_GALLERY = `http://127.0.0.1:${(service.address() as AddressInfo).port}`;
  return async () => {
    service.close();
    await (await built)?.close();
  };
}

/** The shared one; outside of a test run it is the caller's own. */
export async function takeGallery(): Promise<BuiltGallery> {
  const service = process.env.KV_TEST_GALLERY;
  if (!service) return buildGallery();
  const answer = await fetch(service);
  const text = await answer.text();
  if (!answer.ok) throw new Error(text);
  return { address: text, close: async () => {} };
}

async function buildGallery(): Promise<BuiltGallery> {
  const outDir = mkdtempSync(join(tmpdir(), 'kv-gallery-'));
  const input = 'src/web/gallery/index.html';
  await build({
    configFile: 'vite.config.ts',
    logLevel: 'error',
    // As people get it, and not as the tests themselves are run.
    define: { 'process.env.NODE_ENV': '"production"' },
    build: { outDir, rollupOptions: { input } },
  });
  const server = await preview({ configFile: false, build: { outDir }, preview: { port: 0 } });
  return {
    address: `${server.resolvedUrls?.local[0]}gallery/index.html`,
    async close() {
      await server.close();
      rmSync(outDir, { recursive: true });
    },
  };
}
