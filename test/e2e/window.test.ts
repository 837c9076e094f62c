/*
 * Runs the program on a virtual X display and checks its frameless window from both sides:
 * `xdotool`, `xprop` and `wmctrl` act and measure as the window manager sees it, and the page
 * reports the events and sizes that it gets. The tests before the last share one window and run in
 * order, each starting from the place, size and recorded events that the one before left. The last
 * one starts programs of its own on a second display with a shared home folder, to see the
 * window's place kept from one run to the next.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { removeFolder } from '../remove_folder';
import { openDisplay, type Program, startProgram } from './program';

let program: Program;
let windowId: string;
beforeAll(async () => {
  program = await startProgram();
  windowId = await program.display.run('xdotool', 'search', '--onlyvisible', '--class', 'kv-term');
  // A strip of its own, 38 pixels high and above the page's elements, gives the drags a known
  // title bar, whatever the page shows there. The event types are gathered on `window` and never
  // cleared.
  await program.page.evaluate(() => {
    const bar = document.createElement('div');
    bar.dataset.windowDrag = '';
    bar.style.cssText = 'position:fixed;z-index:99999;inset:0 0 auto;height:38px;background:pink';
    document.body.append(bar);
    const states: string[] = [];
    Object.assign(window, { states });
    window.window_callbacks.on((event) => states.push(event.type));
  });
});
afterAll(() => program.stop());

async function place(): Promise<{ x: number; y: number; width: number; height: number }> {
  const text = await program.display.run('xdotool', 'getwindowgeometry', '--shell', windowId);
  // A window may lie left of or above the screen, hence the minus sign. A name that isn't found
  // gives NaN, which matches no expected number.
  const number = (name: string) => Number(new RegExp(`${name}=(-?\\d+)`).exec(text)?.[1]);
  return { x: number('X'), y: number('Y'), width: number('WIDTH'), height: number('HEIGHT') };
}

/** A person's hand: press, several moves, release. */
async function drag(from: [number, number], by: [number, number]): Promise<void> {
  // The point after a part of the way: from 300, 20 by 200, 120, a fifth of it is 340, 44.
  const at = (part: number) => from.map((start, axis) => String(Math.round(start + (by[axis] ?? 0) * part)));
  // The pauses let the window manager follow each move; without them it might see only a jump.
  const steps = [0.2, 0.4, 0.6, 0.8, 1].flatMap((part) => ['mousemove', ...at(part), 'sleep', '0.03']);
  await program.display.run('xdotool', 'mousemove', ...at(0), 'mousedown', '1', ...steps, 'mouseup', '1');
}

const states = () => program.page.evaluate(() => (window as unknown as { states: string[] }).states);
const property = (name: string) => program.display.run('xprop', '-id', windowId, name);

test('the window has no system frame and keeps its least size', async () => {
  expect(await property('_NET_FRAME_EXTENTS')).toMatch(/= 0, 0, 0, 0$/);
  expect(await place()).toMatchObject({ width: 1600, height: 900 });
  // It comes after the first picture.
  await expect.poll(() => property('WM_NORMAL_HINTS')).toContain('minimum size: 800 by 450');
  // Asks for less than the least size, which must win. The hint has to be there first, as the
  // window manager goes by it.
  await program.display.run('xdotool', 'windowsize', '--sync', windowId, '300', '200');
  await expect.poll(place).toMatchObject({ width: 800, height: 450 });
});

test('a dialog over the title bar leaves it to move the window by', async () => {
  await program.page.evaluate(() => {
    const shade = document.createElement('div');
    shade.role = 'dialog';
    // One layer above the strip and over the whole window, so the press lands on the dialog and
    // not on the bar.
    shade.style.cssText = 'position:fixed;z-index:100000;inset:0';
    document.body.append(shade);
  });
  const before = await place();
  await drag([before.x + 300, before.y + 20], [40, 30]);
  await expect.poll(place).toEqual({ ...before, x: before.x + 40, y: before.y + 30 });
  // Taken away again, or it would lie over the title bar in the tests that follow.
  await program.page.evaluate(() => document.body.lastElementChild?.remove());
});

test('the title bar moves the window, the edge resizes it, a double click fills the screen', async () => {
  await program.page.evaluate(() => {
    const field = document.createElement('input');
    document.body.append(field);
    field.focus();
  });
  const before = await place();
  await drag([before.x + 300, before.y + 20], [200, 120]);
  const moved = { ...before, x: before.x + 200, y: before.y + 120 };
  await expect.poll(place).toEqual(moved);

  // Two pixels inside the right edge is still edge. Only the width changes; the left side stays
  // where it is.
  await drag([moved.x + moved.width - 2, moved.y + 300], [150, 0]);
  await expect.poll(place).toEqual({ ...moved, width: moved.width + 150 });

  await program.display.run('xdotool', 'mousemove', String(moved.x + 300), String(moved.y + 20));
  await program.display.run('xdotool', 'click', '--repeat', '2', '--delay', '60', '1');
  await expect.poll(place).toEqual({ x: 0, y: 0, width: 1920, height: 1080 });
  // Exactly one event: neither moving nor resizing has reported a state.
  await expect.poll(states).toEqual(['maximize']);
  // Whoever was typing goes on.
  expect(await program.page.evaluate(() => document.activeElement?.tagName)).toBe('INPUT');

  // Pulled off the edge of the screen it shrinks, with the title bar still in hand.
  await drag([960, 20], [0, 200]);
  const width = moved.width + 150;
  // The window comes back centred under the pointer. With the 800 pixels left by the first test
  // the width is 950, so `x` is 960 - 475 = 485. The pointer ends at 220, still 20 below the top,
  // so `y` is 200.
  await expect.poll(place).toMatchObject({ x: 960 - width / 2, y: 200, width });
  await expect.poll(states).toEqual(['maximize', 'unmaximize']);
});

test('the page hears what the window manager does, and can do the same', async () => {
  // Earlier tests have left events in the list, so only those after this count are compared.
  const seen = (await states()).length;
  await program.display.run('wmctrl', '-r', 'Kelvo', '-b', 'add,maximized_vert,maximized_horz');
  await expect.poll(async () => (await states()).slice(seen)).toEqual(['maximize']);
  // On a window that is already maximized the same call restores it.
  await program.page.evaluate(() => window.app.maximize());
  await expect.poll(async () => (await states()).slice(seen)).toEqual(['maximize', 'unmaximize']);
  await program.page.evaluate(() => window.app.minimize());
  await expect.poll(() => property('WM_STATE')).toContain('Iconic');
});

test('a window never outgrows its screen, and the next one opens where it was left', async () => {
  const home = mkdtempSync(join(tmpdir(), 'kv-place-'));
  const display = await openDisplay();
  // The property holds x, y, width and height for each desktop, so the four numbers are written
  // four times over. `join` flattens the nested lists into one row of sixteen.
  const area = (...numbers: number[]) =>
    display.run(
      ...(['xprop', '-root', '-f', '_NET_WORKAREA', '32c', '-set', '_NET_WORKAREA'] as const),
      Array(4).fill(numbers).join(),
    );
  const size = (page: Page) =>
    page.evaluate(() => [devicePixelRatio, outerWidth, outerHeight, screenX, screenY]);
  try {
    const sharp = await startProgram({ display, home, env: { GDK_SCALE: '2' } });
    // At a scale of 2 the 1080 pixels of the screen are 540 of the page's, less than the usual
    // height of 900.
    await expect.poll(async () => (await size(sharp.page))[2]).toBeLessThanOrEqual(540);
    await sharp.stop();
    // The next start must not take over the size that this one may have kept.
    rmSync(join(home, 'data', 'window.json'), { force: true });

    const first = await startProgram({ display, home });
    await first.page.getByRole('navigation').waitFor();
    const id = await display.run('xdotool', 'search', '--onlyvisible', '--class', 'kv-term');
    await expect.poll(() => display.run('xprop', '-id', id, 'WM_NORMAL_HINTS')).toContain('800 by 450');
    await area(0, 30, 1200, 700);
    // The window of 1600 by 900 doesn't fit the smaller work area and is brought to its size and
    // corner.
    await expect.poll(() => size(first.page)).toEqual([1, 1200, 700, 0, 30]);
    await area(0, 0, 1920, 1080);
    await display.run('xdotool', 'windowsize', id, '900', '500', 'windowmove', id, '300', '200');
    const kept = join(home, 'data', 'window.json');
    // The place is written some time after the move, so the program is stopped only once the new
    // height is in the file.
    await expect.poll(() => existsSync(kept) && readFileSync(kept, 'utf8')).toContain('"height":500');
    await first.stop();

    const second = await startProgram({ display, home });
    await expect.poll(() => size(second.page)).toEqual([1, 900, 500, 300, 200]);
    await second.stop();
  } finally {
    // Runs after a failure too, so that neither the display nor the folder is left behind.
    display.close();
    removeFolder(home);
  }
});
