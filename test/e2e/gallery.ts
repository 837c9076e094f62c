import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import { build, preview } from 'vite';

export interface Gallery {
  page: Page;
  close(): Promise<void>;
}

/** Every shared widget in a browser, without the program around them. */
export async function openGallery(): Promise<Gallery> {
  const outDir = mkdtempSync(join(tmpdir(), 'kv-gallery-'));
  const input = 'src/web/gallery/index.html';
  await build({
    configFile: 'vite.config.ts',
    logLevel: 'error',
    build: { outDir, rollupOptions: { input } },
  });
  const server = await preview({ configFile: false, build: { outDir }, preview: { port: 0 } });
  const browser = await chromium.launch({ executablePath: '/usr/bin/chromium', args: ['--no-sandbox'] });
  // Without motion no test waits for an animation, and no half-faded colour is measured.
  const page = await browser.newPage({ viewport: { width: 1600, height: 900 }, reducedMotion: 'reduce' });
  await page.goto(`${server.resolvedUrls?.local[0]}gallery/index.html`);
  return {
    page,
    async close() {
      await browser.close();
      await server.close();
      rmSync(outDir, { recursive: true });
    },
  };
}
