// Writes the list of service files that the bus registers and the page's types are derived from.
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

const folder = new URL('../src/services/', import.meta.url);
/** Others of the folder help them with their answers. */
const holdsService = (file) => readFileSync(new URL(file, folder), 'utf8').includes(' extends ServiceBase ');

export function writeServiceList() {
  const names = readdirSync(folder)
    .filter((file) => /(?<!\.test)\.ts$/.test(file) && holdsService(file))
    .map((file) => file.slice(0, -'.ts'.length))
    .sort();
  const text = [
    '// Made by scripts/service_list.mjs from the files of this folder.',
    'export const serviceFiles: [name: string, load: () => Promise<object>][] = [',
    ...names.map((name) => `  ['${name}', () => import('./${name}')],`),
    '];',
    '',
    'export interface ServiceModules {',
    ...names.map((name) => `  ${name}: typeof import('./${name}');`),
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
