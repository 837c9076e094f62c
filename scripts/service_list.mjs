// Writes the list of service files that the bus registers and the page's types are derived from.
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

const folder = new URL('../src/services/', import.meta.url);
/** The formatter keeps each of them at its place in a line. */
const OPERATION = /^ {2}static (?:async )?([a-z]\w*)[(<]/gm;

/** The channels of a file's public operations: the page gets them ahead of the classes. */
function listOperations(file) {
  const [, ...classes] = readFileSync(new URL(file, folder), 'utf8').split(/^export class /m);
  return classes
    .filter((text) => /^\w+ extends ServiceBase /.test(text) && !text.includes(' exposeIpc = false;'))
    .flatMap((text) => [...text.matchAll(OPERATION)].map(([, name]) => `${text.split(' ', 1)}:${name}`));
}

export function writeServiceList() {
  const files = readdirSync(folder)
    .filter((file) => /(?<!\.test)\.ts$/.test(file))
    .sort()
    .map((file) => ({ name: file.slice(0, -'.ts'.length), operations: listOperations(file) }))
    // Others of the folder help them with their answers.
    .filter(({ operations }) => operations.length > 0);
  const text = [
    '// Made by scripts/service_list.mjs from the files of this folder.',
    'export const serviceFiles: { name: string; load: () => Promise<object>; operations: string[] }[] = [',
    ...files.map(
      ({ name, operations }) =>
        `  { name: '${name}', load: () => import('./${name}'), operations: ${JSON.stringify(operations)} },`,
    ),
    '];',
    '',
    'export interface ServiceModules {',
    ...files.map(({ name }) => `  ${name}: typeof import('./${name}');`),
    '}',
    '',
  ].join('\n');
  const file = new URL('list.generated.ts', folder);
  if (read(file) !== text) writeFileSync(file, text);
}

function read(file) {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return null;
  }
}

if (process.argv[1] === fileURLToPath(import.meta.url)) writeServiceList();
