// What a person waits for with a text of one megabyte, without its way from the server.
import { openGallery } from '../test/e2e/gallery';
import { median } from './report';

const FILES = 7;
const KEYS = 40;

const { page, close } = await openGallery('Editor');

const opened: number[] = [];
const typed: number[] = [];
for (let file = 0; file < FILES; file++) {
  await page.fill('#editor-path', `/var/log/${file}.log`);
  opened.push(await page.evaluate(timeOpening));
  for (let key = 0; key < KEYS; key++) {
    await page.evaluate(awaitKey);
    await page.keyboard.press('e');
    typed.push(await page.evaluate(() => (window as unknown as { answered: Promise<number> }).answered));
  }
}
// The first one also fetches the editor.
const [first = Number.NaN, ...later] = opened;
console.log(
  `1 MB can be typed in after ${median(later).toFixed()} ms, at first ${first.toFixed()} (goal: 300)`,
);
console.log(`  a key is drawn after ${median(typed).toFixed()} ms (goal: under 20)`);
await close();

async function timeOpening(): Promise<number> {
  const start = performance.now();
  const edit = document.getElementById('edit');
  // The text gets the keys only when a person has asked for it.
  edit?.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  edit?.click();
  const { value: path } = document.getElementById('editor-path') as HTMLInputElement;
  const canType = () =>
    document.activeElement?.matches('textarea:not([readonly])') &&
    document.activeElement.closest('[role=group]')?.ariaLabel === path;
  while (!canType()) await new Promise(requestAnimationFrame);
  return performance.now() - start;
}

/** Takes the time from the next key until the page is free again after drawing it. */
function awaitKey(): void {
  const answered = new Promise<number>((resolve) => {
    addEventListener(
      'keydown',
      () => {
        const start = performance.now();
        requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - start)));
      },
      { capture: true, once: true },
    );
  });
  Object.assign(window, { answered });
}
