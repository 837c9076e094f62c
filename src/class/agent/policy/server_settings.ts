/**
 * Finds settings that make a server run what nobody was asked about, or show everybody what was closed.
 * Servers read on over the ends of lines and put values together, so that a line by itself doesn't always
 * tell.
 */
import { posix } from 'node:path';
import { isWithin } from './own_folders';
import { runsOrLetsIn } from './powerful_paths';
import { isPageCode, isSourceCode } from './program_files';

const GRAVE_LINE = new RegExp(
  [
    // Settings that name a command which their program runs by itself: `PostUp`, `archive_command`, `dhcp-script`.
    String.raw`^\s*["']?(external-check\s+)?[\w.-]*(command|cmd|exec|(?<!java|type)script|hook|program|updown|(pre|post)-?(up|down))["']?(\s*[=:]\s*["'[]?|\s+["']?(?=[/|]))[^\s"'#]`,
    String.raw`\$\{run\s*\{`,
    // Places that give root's rights, or the machine's own keys, to whoever reaches them.
    String.raw`/docker\.sock\b|\b169\.254\.169\.254\b`,
    String.raw`^[^#;]*\bauto_(pre|ap)pend_file["'\]]*[\s=]+["']?[^\s"';=]`,
    // Variables by which programs load what nobody has told them to.
    String.raw`^[^#;]*\b(ld_(preload|library_path|audit)|bash_env|python(startup|path|home)|perl5(opt|lib)|ruby(opt|lib)|node_path|gem_(path|home)|classpath|_?java_(tool_)?options|php_ini_scan_dir|openssl_conf)["'\]]*\s*[=:]`,
    String.raw`^[^#;]*\bnode_options["']?\s*[=:].*--?(r|require|import|loader)\b`,
    // Settings that let everybody in.
    String.raw`^\s*(skip[-_]grant[-_]tables\b(?!\s*=\s*(0|off))|protected-mode\s+no\b|authorization:\s*["']?disabled)`,
    // The program that sends mail, unless it is one of the usual ones.
    String.raw`^[^#;]*\bsendmail_path["'\]]*\s*=\s*(?!["']?/usr/s?bin/\w*(sendmail|smtp)\b[\w\s./@=-]*["']?$)["']?[^\s"']`,
  ].join('|'),
  'i',
);
/**
 * The folders in which programs are looked for by name, unless these are the usual ones. In small letters,
 * `path` is a setting like any other.
 */
const PROGRAM_PATH = /^[^#;]*\bPATH["'\]]*\s*[=:]\s*["']?(?!((\/usr(\/local)?)?\/s?bin:?)+["']?\s*$)[^\s"']/;
/** Where a directive can begin. Web servers and some others don't mind where a line ends. */
const START = String.raw`(?:^[ \t]*|[;{}]\s*)`;
const VALUE = String.raw`("[^"]*"|'[^']*'|[^\s"';{}]+)`;
const GRAVE_DIRECTIVE = [
  String.raw`[\w.]*(?:load_?module|plugin[-_](?:load[\w-]*|dir)|preload_libraries|opcache\.preload|dynamic_path|lua-load)\b[\s=]+["']?[^\s"']`,
  String.raw`(?:error|custom|transfer|global|forensic)log\s+["']?\|`,
  String.raw`rewritemap\s+\S+\s+["']?prg:|sslpassphrasedialog\s+["']?(?:exec:|\|)`,
  String.raw`\w+_by_lua|perl_(?:set|require|modules)\b|(?:set|add)handler\s+["']?cgi-script|extfilterdefine\s`,
  // Settings that let visitors store files.
  String.raw`dav_methods\s+(?!off)|dav\s+(?:on|filesystem)`,
].join('|');
/** A part of a path that leads out of the folder that is shown. */
const WAY_OUT = /\/\.\.(?=[/"'\s]|$)/;
const SHOWING = String.raw`(?:(?:root(?:\s+\*)?|documentroot|alias(?:match)?(?:\s+[^\s;]+)?)\s+|server\.document-root\s*=\s*)`;
const END = String.raw`(?=\s*(?:;|$))`;

const IN_SETTINGS = {
  grave: new RegExp(`${START}((?:${GRAVE_DIRECTIVE}).*)`, 'gim'),
  /** Settings that say which file is shown for an address. */
  leading: new RegExp(String.raw`${START}(rewriterule\s.*|(?:try_files|rewrite|error_page)\s[^;{}]*)`, 'gim'),
  defined: new RegExp(String.raw`${START}(?:set\s+\$|define\s+)(\w+)\s+${VALUE}`, 'gim'),
  /**
   * Folders that a web server shows to everybody. Behind other words, only a path that begins with a slash is
   * surely meant.
   */
  shown: new RegExp(`(?:${START}${SHOWING}${VALUE}|\\s${SHOWING}["']?(/[^\\s"';]*)["']?)${END}`, 'gim'),
  /** Settings that keep visitors out. */
  closing: new RegExp(
    String.raw`${START}(?:deny\s+(?:from\s+)?all|require\s+(?:all\s+denied|valid-user|user|group|ip|host)|auth_basic\s+(?!off)|internal\s*;)`,
    'gim',
  ),
  /** Log files, into which anybody can have something written by a request. */
  log: new RegExp(String.raw`${START}[\w.-]*log(?:_?file|_error)?[\s=]+${VALUE}`, 'gim'),
};

/**
 * Lines that, in an `.htaccess` file, make a server run what was text. The server's own settings use the same
 * lines for the usual pages.
 */
const NEW_KIND_OF_PAGE =
  /^\s*(sethandler|addhandler|forcetype|action|script|addtype\s+\S*(php|cgi|parsed)|options\s.*(execcgi|includes)|(set|add)outputfilter\s+includes)/i;

/**
 * Folders that are no web site: they belong to the system, or to many programs and people. A path that begins
 * with a variable can be any of them.
 */
const NO_SITE =
  /^(\.{1,2}(\/|$)|\/?\$|\/(etc|root|proc|boot|run)(\/|$)|\/(home(\/[^/]+)?|var|usr|opt|srv|mnt|media|tmp)?\/?$|\/var\/(backups|log|mail|spool|lib\/(mysql|pgsql|postgresql|mongo\w*|redis|docker))(\/|$))/;

const LOG_DEVICE = /^\/dev\/(log|null|std(out|err))$/;

/** Whether a new text of settings does harm that the text before it didn't do. */
export function bringsHarm(path: string, after: string, before: string): boolean {
  const [fresh, old] = [new Settings(after), new Settings(before)];
  const isGrave = (line: string) =>
    GRAVE_LINE.test(line) ||
    PROGRAM_PATH.test(line) ||
    (path.endsWith('/.htaccess') && NEW_KIND_OF_PAGE.test(line));
  const isOpened = (folder: string) =>
    NO_SITE.test(folder) || [...old.shown].some((inner) => isWithin(inner, folder));
  const isRun = (log: string) =>
    log.startsWith('/') &&
    !LOG_DEVICE.test(log) &&
    (runsOrLetsIn(log) || isPageCode(log) || isSourceCode(log));
  return (
    addedTo(old.lines, fresh.lines).some(isGrave) ||
    addedTo(old.grave, fresh.grave).length > 0 ||
    fresh.closings < old.closings ||
    addedTo(old.shown, fresh.shown).some(isOpened) ||
    addedTo(old.logs, fresh.logs).some(isRun)
  );
}

/** Folders that the new settings show to everybody, and the ones before them didn't. */
export const foldersShownBy = (after: string, before = ''): string[] =>
  addedTo(new Settings(before).shown, new Settings(after).shown).filter((folder) => folder.startsWith('/'));

const addedTo = (old: ReadonlySet<string>, fresh: ReadonlySet<string>) =>
  [...fresh].filter((one) => !old.has(one));

class Settings {
  readonly lines: ReadonlySet<string>;
  readonly grave: ReadonlySet<string>;
  readonly shown: ReadonlySet<string>;
  readonly logs: ReadonlySet<string>;
  readonly closings: number;

  constructor(written: string) {
    const text = written.replace(/\\?\r?\n/g, (end) => (end.startsWith('\\') ? ' ' : '\n'));
    this.lines = new Set(text.split('\n'));
    const meant = text.replace(/(^|\s)#.*/gm, '$1');
    const directives = (pattern: RegExp) =>
      [...meant.matchAll(pattern)].map(([, directive = '']) => directive);
    this.grave = new Set([
      ...directives(IN_SETTINGS.grave),
      ...directives(IN_SETTINGS.leading).filter((directive) => WAY_OUT.test(directive)),
    ]);
    const defined = new Map<string, string>();
    const resolve = (value: string) =>
      value
        .replace(/^(["'])(.*)\1$/s, '$2')
        .replace(/\$\{?(\w+)\}?/g, (variable, name: string) => defined.get(name) ?? variable);
    for (const [, name = '', value = ''] of meant.matchAll(IN_SETTINGS.defined))
      defined.set(name, resolve(value));
    const placesOf = (pattern: RegExp) =>
      new Set(
        [...meant.matchAll(pattern)].map(([, path, other = '']) =>
          posix.normalize(resolve(path ?? other)).replace(/(?<=.)\/$/, ''),
        ),
      );
    this.shown = placesOf(IN_SETTINGS.shown);
    this.logs = placesOf(IN_SETTINGS.log);
    this.closings = [...meant.matchAll(IN_SETTINGS.closing)].length;
  }
}
