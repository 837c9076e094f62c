/*
 * Turns code into coloured HTML with highlight.js, whose core and languages are imported only once
 * a text needs them. `colorCode` has to answer at once, so it either colours with what is in
 * `loaded` or starts `load` and gives nothing yet. `load` ends by writing to the reactive
 * `loaded`, which is what makes the callers run again.
 */
import type { HLJSApi, LanguageFn } from 'highlight.js';
import { shallowReactive } from 'vue';

interface Language {
  name: string;
  load: () => Promise<{ default: LanguageFn }>;
  /** Names of languages that can appear inside this one. */
  parts: string[];
}

/** The names of each language. The first is the library's, the others are also in use. */
const LANGUAGES: [names: string, load: Language['load'], ...parts: string[]][] = [
  ['bash sh zsh', () => import('highlight.js/lib/languages/bash')],
  ['c h', () => import('highlight.js/lib/languages/c')],
  ['cpp cc c++ h++ hpp hh hxx cxx', () => import('highlight.js/lib/languages/cpp')],
  ['csharp cs c#', () => import('highlight.js/lib/languages/csharp')],
  ['css', () => import('highlight.js/lib/languages/css')],
  ['diff patch', () => import('highlight.js/lib/languages/diff')],
  ['go golang', () => import('highlight.js/lib/languages/go')],
  ['graphql gql', () => import('highlight.js/lib/languages/graphql')],
  ['ini toml', () => import('highlight.js/lib/languages/ini')],
  ['java jsp', () => import('highlight.js/lib/languages/java')],
  ['javascript js jsx mjs cjs', () => import('highlight.js/lib/languages/javascript')],
  ['json jsonc json5', () => import('highlight.js/lib/languages/json')],
  ['kotlin kt kts ktm ktx', () => import('highlight.js/lib/languages/kotlin')],
  ['less', () => import('highlight.js/lib/languages/less')],
  ['lua pluto', () => import('highlight.js/lib/languages/lua')],
  ['makefile mk mak make', () => import('highlight.js/lib/languages/makefile')],
  ['markdown md mkdown mkd', () => import('highlight.js/lib/languages/markdown')],
  ['objectivec mm objc obj-c obj-c++ objective-c++', () => import('highlight.js/lib/languages/objectivec')],
  ['perl pl pm', () => import('highlight.js/lib/languages/perl')],
  ['php', () => import('highlight.js/lib/languages/php')],
  ['php-template', () => import('highlight.js/lib/languages/php-template'), 'xml', 'php'],
  ['python py gyp ipython', () => import('highlight.js/lib/languages/python')],
  ['python-repl pycon', () => import('highlight.js/lib/languages/python-repl'), 'python'],
  ['r', () => import('highlight.js/lib/languages/r')],
  ['ruby rb gemspec podspec thor irb', () => import('highlight.js/lib/languages/ruby')],
  ['rust rs', () => import('highlight.js/lib/languages/rust')],
  ['scss', () => import('highlight.js/lib/languages/scss')],
  ['shell console shellsession', () => import('highlight.js/lib/languages/shell'), 'bash'],
  ['sql', () => import('highlight.js/lib/languages/sql')],
  ['swift', () => import('highlight.js/lib/languages/swift')],
  ['typescript ts tsx mts cts', () => import('highlight.js/lib/languages/typescript')],
  ['vbnet vb', () => import('highlight.js/lib/languages/vbnet')],
  ['wasm', () => import('highlight.js/lib/languages/wasm')],
  [
    'xml html xhtml rss atom xjb xsd xsl plist wsf svg',
    () => import('highlight.js/lib/languages/xml'),
    'css',
    'javascript',
  ],
  ['yaml yml', () => import('highlight.js/lib/languages/yaml')],
];

/**
 * Each name leads to the first one of its line: `sh` and `zsh` both give an entry with the name
 * `bash`. The caches below go by that first name, so a language is loaded once, whichever of its
 * names is used.
 */
const languages = new Map(
  LANGUAGES.flatMap(([names, load, ...parts]) => {
    const [name = '', ...others] = names.split(' ');
    return [name, ...others].map((one): [string, Language] => [one, { name, load, parts }]);
  }),
);

/** The languages whose code has been loaded. */
const loaded = shallowReactive(new Map<string, HLJSApi>());
/**
 * The languages whose loading has begun. Names stay here afterwards, so this tells nothing about
 * whether a language can be used yet; `loaded` does.
 */
const loading = new Set<string>();

/** How many coloured texts are kept, since colouring one again takes much longer than keeping it. */
const MAX_KEPT = 100;
const kept = new Map<string, string>();

/**
 * The code as coloured HTML. Undefined for unknown languages, and until the language is loaded. A `computed`
 * that calls this runs again then.
 */
export function colorCode(code: string, languageName: string): string | undefined {
  const language = languages.get(languageName.toLowerCase());
  if (!language) return undefined;
  // This read has to come before the return below, even when it finds nothing: it is what ties a
  // `computed` to this key of the map.
  const colors = loaded.get(language.name);
  if (!colors) {
    void load(language);
    return undefined;
  }
  const key = `${language.name}:${code}`;
  // `??` lets an empty result count as kept, which `||` would colour again.
  const html = kept.get(key) ?? colors.highlight(code, { language: language.name }).value;
  // All texts go at once when the limit is reached, not just the oldest. The one in hand survives,
  // as `html` already holds it and is stored next.
  if (kept.size >= MAX_KEPT) kept.clear();
  kept.set(key, html);
  return html;
}

async function load(language: Language): Promise<void> {
  if (loading.has(language.name)) return;
  // Noted before the first `await`, so that many blocks drawn in the same moment start a single
  // import.
  loading.add(language.name);
  const { default: colors } = await import('highlight.js/lib/core');
  // Parts bring their own parts along: `php-template` loads `xml` and `php`, and `xml` loads `css`
  // and `javascript`.
  await Promise.all(language.parts.map((part) => languages.get(part)).map((part) => part && load(part)));
  colors.registerLanguage(language.name, (await language.load()).default);
  // Only after the registration, since this wakes the callers, and `highlight` throws for a
  // language that it doesn't know.
  loaded.set(language.name, colors);
}
