// Refuses comments that leave out what they speak of, which only those understand who know the callers.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './commands.mjs';

/** Behind "Of", "By which" and "Whose" there has never been a comment that names its subject. */
const OPENING = /^\s*(?:\/\*\*?|<!--|\/\/|#)\s*(?:Of|By which|Whose)\b/;
const SOURCES = /\.(?:ts|vue|mjs|py|css)$/;

/** Gives each such comment as `file:line: text`. */
export function findSubjectlessComments(folders) {
  return folders
    .flatMap((folder) =>
      readdirSync(join(root, folder), { recursive: true })
        .map((name) => join(folder, name))
        .filter((name) => SOURCES.test(name)),
    )
    .flatMap((name) =>
      readFileSync(join(root, name), 'utf8')
        .split('\n')
        .flatMap((line, index) => (OPENING.test(line) ? [`${name}:${index + 1}: ${line.trim()}`] : [])),
    );
}
