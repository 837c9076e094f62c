import { fileSuffix } from '../file_types';
import { lastSteps } from '../last_steps';

/** File extensions for each of the editor's language modes. */
const EXTENSIONS = {
  javascript: 'js mjs jsx cjs',
  typescript: 'ts tsx',
  vue: 'vue',
  css: 'css',
  less: 'less',
  scss: 'scss',
  sass: 'sass',
  html: 'html htm',
  xml: 'xml',
  razor: 'cshtml',
  python: 'py pyc pyo pyw',
  ruby: 'rb erb',
  c_cpp: 'c h cc cxx cpp hpp hxx',
  csharp: 'cs',
  java: 'java class',
  golang: 'go',
  rust: 'rs',
  swift: 'swift',
  kotlin: 'kt kts',
  markdown: 'md',
  sh: 'sh bash',
  powershell: 'ps1',
  batchfile: 'bat cmd',
  lua: 'lua',
  groovy: 'groovy gvy',
  r: 'r',
  julia: 'jl',
  sql: 'sql db sqlite sqlite3',
  json: 'json bson',
  php: 'php',
  yaml: 'yaml yml',
  toml: 'toml',
  ini: 'ini cfg conf',
  text: 'txt',
  perl: 'pl pm',
  csv: 'csv',
  dockerfile: 'dockerfile',
  makefile: 'makefile',
};

/** The language mode for a file's extension. */
export const EditorModeTable: ReadonlyMap<string, string> = new Map(
  Object.entries(EXTENSIONS).flatMap(([mode, extensions]) =>
    extensions.split(' ').map((extension) => [extension, mode] as const),
  ),
);

/** Files without an extension whose name alone tells their language. */
const NAMES: ReadonlyMap<string, string> = new Map([
  ['makefile', 'makefile'],
  ['gnumakefile', 'makefile'],
  ['dockerfile', 'dockerfile'],
  ['containerfile', 'dockerfile'],
]);

/** The language mode for a file; the one for plain text where nothing tells its language. */
export function editorModeOf(path: string): string {
  return EditorModeTable.get(fileSuffix(path)) ?? NAMES.get(lastSteps(path).toLowerCase()) ?? 'text';
}

/** The code and snippets of each mode, in files of their own that are loaded when needed. */
const pieces = import.meta.glob(
  '../../../../node_modules/ace-builds/src-noconflict/{mode-,snippets/}{javascript,typescript,vue,css,less,scss,sass,html,xml,razor,python,ruby,c_cpp,csharp,java,golang,rust,swift,kotlin,markdown,sh,powershell,batchfile,lua,groovy,r,julia,sql,json,php,yaml,toml,ini,text,perl,csv,dockerfile,makefile}.js',
  { exhaustive: true },
);

/**
 * Loads a language mode; for an unknown name, the one for plain text. Needs the editor to be loaded already.
 */
export async function loadEditorMode(mode: string): Promise<void> {
  const name = mode in EXTENSIONS ? mode : 'text';
  const loaders = Object.entries(pieces).filter(([path]) => /[-/]([^/-]+)\.js$/.exec(path)?.[1] === name);
  await Promise.all(loaders.map(([, load]) => load()));
}
