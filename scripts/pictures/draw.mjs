// Draws the page's pictures anew: node scripts/pictures/draw.mjs. The results are part of the sources.
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { chromium } from 'playwright-core';
import { glyphs, letterTiles, lineIcons } from './line_icons.mjs';
import { serverTiles } from './server_tiles.mjs';
import { solidPictures } from './solid_pictures.mjs';

/** Reads on white and on the dark ground alike. */
const LINE = '#777783';
/**
 * Icons are drawn on a grid of 24. This is about one pixel at all sizes at which the page shows them, as
 * thick as the kit's own icons.
 */
const STROKE = 1.6;
/** Menus show these at 14 pixels, and some screens at four times as many. */
const ICON_PIXELS = 48;

const svg = ({ width, height, inside }, attributes = '') =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}"${attributes}>${inside.replace(/\s*\n\s*/g, '')}</svg>\n`;

const lines = (inside, colour) =>
  svg(
    { width: 24, height: 24, inside },
    ` fill="none" stroke="${colour}" stroke-width="${STROKE}" stroke-linecap="round" stroke-linejoin="round"`,
  );

const drawings = {};
for (const [name, inside] of Object.entries(lineIcons))
  drawings[name] = { text: lines(inside, LINE), width: 24, height: 24 };
for (const [name, [letters, tone]] of Object.entries({ ...letterTiles, ...serverTiles })) {
  const [baseline, size] = letters.length === 1 ? [18.3, 17.5] : [16.5, 12.5];
  const inside = `<rect width="24" height="24" rx="6" fill="${tone}"/><text x="12" y="${baseline}" text-anchor="middle" font-family="Arial, sans-serif" font-size="${size}" font-weight="700" fill="#fff">${letters}</text>`;
  drawings[name] = { text: svg({ width: 24, height: 24, inside }), width: 24, height: 24 };
}
for (const [name, picture] of Object.entries(solidPictures))
  drawings[name] = { ...picture, text: svg(picture) };

const folder = new URL('../../src/web/assets/images/', import.meta.url);
rmSync(folder, { recursive: true, force: true });
mkdirSync(new URL('servers', folder), { recursive: true });

const browser = await chromium.launch({
  executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium',
  args: ['--no-sandbox'],
});
const page = await browser.newPage();
for (const [name, { text, width, height, pixels = ICON_PIXELS }] of Object.entries(drawings)) {
  if (name.endsWith('.svg')) {
    writeFileSync(new URL(name, folder), text);
    continue;
  }
  const size = { width: pixels, height: Math.round((pixels * height) / width) };
  await page.setViewportSize(size);
  await page.setContent(`<style>*{margin:0}svg{display:block;width:100vw}</style>${text}`);
  await page.screenshot({ path: new URL(name, folder).pathname, omitBackground: true });
}
await browser.close();

const rules = Object.entries(glyphs).map(([name, inside]) => {
  const text = lines(inside, '#000').trim().replaceAll('"', "'").replace(/[#<>]/g, encodeURIComponent);
  return `.${name} {\n  --glyph: url("data:image/svg+xml,${text}");\n}\n`;
});
writeFileSync(
  new URL('../../src/web/styles/glyphs.css', import.meta.url),
  `/* Made by scripts/pictures/draw.mjs. */
${Object.keys(glyphs)
  .map((name) => `.${name}`)
  .join(',\n')} {
  display: inline-block;
  width: 1em;
  height: 1em;
  background: currentColor;
  mask: var(--glyph) center / contain no-repeat;
  forced-color-adjust: preserve-parent-color;
}

${rules.join('\n')}`,
);
console.log(`${Object.keys(drawings).length} pictures`);
