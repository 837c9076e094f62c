// What a person feels of a list of fifty thousand files: until it is there, while it scrolls, after a click.
import { openGallery } from '../test/e2e/gallery';
import { median } from './report';

const CLICKS = 20;
const FRAMES = 180;
/** Pixels a frame: a wheel that is turned fast, and the scroll bar pulled through the whole list. */
const SPEEDS = { wheel: 120, 'scroll bar': 7000 };

const { page, close } = await openGallery();
// The gallery's other parts would be measured too.
await page.addStyleTag({ content: 'section:not(#Lists) { display: none }' });

for (const list of ['list', 'grid']) {
  const measured = await page.evaluate(measure, { list, clicks: CLICKS, frames: FRAMES, speeds: SPEEDS });
  console.log(`50,000 files, ${list}: open after ${measured.open.toFixed()} ms (goal: at most 100)`);
  for (const [name, frames] of Object.entries(measured.frames)) {
    const worst = Math.max(...frames).toFixed();
    console.log(
      `  a frame by ${name}: ${median(frames).toFixed()} ms, the longest ${worst} (goal: under 20)`,
    );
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
  const frames: Record<string, number[]> = {};
  for (const [name, speed] of Object.entries(asked.speeds)) {
    const times: number[] = [];
    list?.scrollTo(0, 0);
    await drawn();
    let before = performance.now();
    for (let frame = 1; frame <= asked.frames; frame++) {
      list?.scrollTo(0, frame * speed);
      await nextFrame();
      const now = performance.now();
      times.push(now - before);
      before = now;
    }
    frames[name] = times;
  }
  return { open, clicks, frames };
}
