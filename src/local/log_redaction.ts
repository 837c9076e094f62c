/**
 * Takes out of a text whatever could expose a person before it reaches the disk. The rules run one
 * after another over the whole text, and their order shows in the result. Each looks at a character
 * a bounded number of times: a tool's output of some megabytes must not stop the program.
 */

/**
 * Texts are cut to this length, but only at the end: a cut could separate a secret from the word that gives
 * it away.
 */
const MAX_LENGTH = 8192;

export interface KnownFolders {
  /** The folder of the installation, which may lie inside the home folder. */
  app: string;
  home: string;
}

const PRIVATE_KEY =
  /-----BEGIN [A-Z0-9 ]*PRIVATE KEY-----[\s\S]*?(?:-----END [A-Z0-9 ]*PRIVATE KEY-----|$)/gi;
const HTTP_CREDENTIAL = /\b(Bearer|Basic)\s+[^\s,;"']+/gi;

const QUOTED = `"(?:[^"\\\\]|\\\\[\\s\\S])*"|'(?:[^'\\\\]|\\\\[\\s\\S])*'`;
const SECRET_NAMES =
  'password|passwd|passphrase|pass|token|secret|api[_-]?key|authorization|cookie|private[_-]?key';
const SECRET = new RegExp(`((?:${SECRET_NAMES})["']?\\s*[:=]\\s*)(?:${QUOTED}|[^\\s,;}]+)`, 'gi');
/** Upper case alone tells a variable of the environment from an ordinary setting. */
const ENVIRONMENT = new RegExp(`\\b[A-Z_][A-Z0-9_]*=(?:${QUOTED}|[^\\s,;]+)`, 'g');

const COMMAND_OR_DATA =
  /(?:command failed:|spawnargs|(?:command|cmd|args|argv|env|stdout|stderr)\s*[:=])[\s\S]*$/i;
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it removes; tab and line feed stay
const CONTROL = /[\0-\x08\x0b-\x1f\x7f]/g;

export function redactLogText(text: string, folders: KnownFolders): string {
  const withoutSecrets = text
    .replace(PRIVATE_KEY, '<redacted>')
    .replace(HTTP_CREDENTIAL, '$1 <redacted>')
    .replace(SECRET, '$1<redacted>')
    .replace(ENVIRONMENT, '<env>');
  const withoutData = hideAddresses(withoutSecrets).replace(COMMAND_OR_DATA, '<命令或数据已省略>');
  const withoutPaths = hideFolder(hideFolder(withoutData, folders.app, '<app>'), folders.home, '<user>');
  return withoutPaths.replace(CONTROL, '').slice(0, MAX_LENGTH);
}

/**
 * The scheme is looked for inside a run of characters that was found whole. A pattern that begins
 * with the scheme would read "a.a.a.a" anew from every letter.
 */
function hideAddresses(text: string): string {
  return text.replace(
    /([a-z0-9+.-]+)(:\/\/[^\s"'<>]*)?/gi,
    (found: string, run: string, address: string | undefined) => {
      const scheme = run.search(/[a-z]/i);
      return address === undefined || scheme < 0 ? found : `${run.slice(0, scheme)}<url>`;
    },
  );
}

function hideFolder(text: string, folder: string, name: string): string {
  const plain = folder.replaceAll('\\', '/').replace(/\/$/, '');
  if (plain === '') return text;
  const pattern = plain.replace(/[.*+?^${}()|[\]]/g, '\\$&').replaceAll('/', '[\\\\/]');
  return text.replace(new RegExp(`${pattern}(?=[\\\\/\\s)'"]|$)`, 'gi'), name);
}
