import { readFileSync } from 'node:fs';

const catalogue = JSON.parse(
  readFileSync(new URL('../../src/web/terminal/server_icons.json', import.meta.url), 'utf8'),
);

/** Deep enough for white letters. */
const TONES = ['#5566b8', '#2f7a88', '#347a5b', '#a2572f', '#7a5aa6', '#a84a6d', '#5f6478', '#7d6a1f'];
const GENERIC_WORDS = / (Linux|OS|Cloud|Enterprise|Security)\b/g;

/** Initials, or the first letter with the next one that no other tile of the list has taken. */
function pickLetters(name, taken) {
  const [first, ...others] = name.replace(GENERIC_WORDS, '').split(/[^A-Za-z0-9]+/);
  const initials = others.filter(Boolean).map((word) => word[0]);
  const choices = [...initials, ...first.slice(1), ...name.slice(first.length)];
  const pairs = choices.map((letter) => first[0].toUpperCase() + letter);
  const free = pairs.find((pair) => /^\w+$/.test(pair) && !taken.has(pair));
  taken.add(free);
  return free;
}

/** A tile for each provider and distribution, by the name of its icon: their own marks belong to them. */
export const serverTiles = {};
for (const list of Object.values(catalogue)) {
  const taken = new Set();
  for (const [icon, name] of Object.entries(list)) {
    const tone = TONES[Object.keys(serverTiles).length % TONES.length];
    serverTiles[`servers/${icon}.svg`] = [pickLetters(name, taken), tone];
  }
}
