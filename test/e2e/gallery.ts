import { chromium, type Page } from 'playwright-core';
import { PATIENCE_MS } from '../patience';
import { takeGallery } from '../shared_gallery';

export interface Gallery {
  page: Page;
  /** Begins anew with these sections, or with all. */
  show(...sections: string[]): Promise<void>;
  close(): Promise<void>;
}

/** Shared widgets in a browser, without the program around them: those of the named sections, or all. */
export async function openGallery(...sections: string[]): Promise<Gallery> {
  const gallery = await takeGallery();
  const browser = await chromium.launch({ executablePath: '/usr/bin/chromium', args: ['--no-sandbox'] });
  // Without motion no test waits for an animation, and no half-faded colour is measured.
  const page = await browser.newPage({ viewport: { width: 1600, height: 900 }, reducedMotion: 'reduce' });
  page.setDefaultTimeout(PATIENCE_MS);
  const show: Gallery['show'] = async (...names) => {
    await page.goto(`${gallery.address}?${names.join('&')}`);
  };
  await show(...sections);
  return {
    page,
    show,
    async close() {
      await browser.close();
      await gallery.close();
    },
  };
}
