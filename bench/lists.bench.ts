// What a person feels of a list of fifty thousand files: until it is there, while it scrolls, after a click.
// Beside it scrolls a bare list of the same look, for what the browser alone needs on this machine.
import { openGallery } from '../test/e2e/gallery';
import { median } from './report';

const CLICKS = 20;
const FRAMES = 180;
/** Pixels a frame: a wheel that is turned fast, and the scroll bar pulled through the whole list. */
const SPEEDS = { wheel: 120, 'scroll bar': 7000 };

const { page, close } = await openGallery('Lists');

for (const list of ['list', 'grid']) {
  const measured = await page.evaluate(measure, { list, clicks: CLICKS, frames: FRAMES, speeds: SPEEDS });
  console.log(`50,000 files, ${list}: open after ${measured.open.toFixed()} ms (goal: at most 100)`);
  for (const [name, frames] of Object.entries(measured.frames)) {
    const [ours, bare] = [frames, measured.bareFrames[name] ?? []].map(
      (times) => `${median(times).toFixed()} ms, the longest ${Math.max(...times).toFixed()}`,
    );
    console.log(`  a frame by ${name}: ${ours} (goal: under 20); of a bare list: ${bare}`);
  }
  console.log(`  a click answered after ${median(measured.clicks).toFixed()} ms (goal: at most 50)`);
}
await close();

/** Runs in the page, and takes a frame for done when the page is free again after it. */
async function measure(asked: {
  list: string;
  clicks: number;
  frames: number;
  speeds: Record<string, number>;
}) {
  const nextFrame = () => new Promise(requestAnimationFrame);
  const drawn = async () => {
    await nextFrame();
    await new Promise((free) => setTimeout(free));
  };
  const time = async (work: () => void) => {
    await drawn();
    const start = performance.now();
    work();
    await drawn();
    return performance.now() - start;
  };

  const open = await time(() => document.getElementById(`open-${asked.list}`)?.click());
  const list = document.querySelector('#long [role=grid], #long [role=listbox]');
  const clicks: number[] = [];
  for (let place = 0; place < asked.clicks; place++) {
    const row = list?.querySelectorAll<HTMLElement>('[data-row-key]')[place];
    clicks.push(await time(() => row?.click()));
  }

  async function scroll(scroller: Element | null) {
    const frames: Record<string, number[]> = {};
    for (const [name, speed] of Object.entries(asked.speeds)) {
      const times: number[] = [];
      scroller?.scrollTo(0, 0);
      await drawn();
      let before = performance.now();
      for (let frame = 1; frame <= asked.frames; frame++) {
        scroller?.scrollTo(0, frame * speed);
        await nextFrame();
        const now = performance.now();
        times.push(now - before);
        before = now;
      }
      frames[name] = times;
    }
    return frames;
  }

  /** The list's own rows without the program: only those that come into sight get another place and text. */
  function makeBare(original: HTMLElement): HTMLElement {
    const bare = original.cloneNode(true) as HTMLElement;
    original.replaceWith(bare);
    const rows = [...bare.querySelectorAll<HTMLElement>('[data-row-key]')];
    const perLine = rows.filter((row) => row.offsetTop === rows[0]?.offsetTop).length;
    const height = rows[perLine]?.offsetTop ?? 1;
    const lines = Math.floor(rows.length / perLine);
    bare.addEventListener('scroll', () => {
      const first = Math.floor(bare.scrollTop / height);
      for (let line = first; line < first + lines; line++) {
        const at = (line % lines) * perLine;
        for (const row of rows.slice(at, at + perLine)) {
          const top = `${line * height}px`;
          if (row.style.top === top) continue;
          row.style.top = top;
          for (const text of row.querySelectorAll('span')) text.textContent = `report-${line}.txt`;
        }
      }
    });
    return bare;
  }

  const frames = await scroll(list);
  list?.scrollTo(0, 0);
  await drawn();
  const bareFrames = list instanceof HTMLElement ? await scroll(makeBare(list)) : {};
  return { open, clicks, frames, bareFrames };
}
