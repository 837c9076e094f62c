/** What is likely to hold secrets, as parts of one expression that scripts in other languages can use, too. */
const FILES = [
  'etc/(shadow|gshadow|passwd|group)-',
  String.raw`etc/(shadow|gshadow|sudoers|security/opasswd|krb5\.keytab|mysql/debian\.cnf)`,
  String.raw`etc/(ppp/(chap|pap)-secrets|wpa_supplicant/.*\.conf)`,
  'proc/[^/]+/environ',
];
const NAMES = [
  String.raw`\.env(\..*)?`,
  // Of programs that log in by themselves.
  String.raw`[._]netrc|\.npmrc|\.pypirc|\.git-credentials|\.dockercfg|\.s3cfg|\.boto|\.vault-token|\.htpasswd`,
  String.raw`\.pgpass|pgpass\.conf|\.my\.cnf|\.mylogin\.cnf|credentials(\.(toml|json|db|tfrc\.json))?`,
  // Commands that people have typed, passwords among them.
  String.raw`\.[a-z0-9_]*history|fish_history|consolehost_history\.txt|\.lesshst|\.viminfo`,
  // Of browsers.
  String.raw`login data|cookies(\.sqlite)?|key[34]\.db|logins\.json`,
  'id_(rsa|dsa|ecdsa|ed25519)(_sk)?|.*(_key|privatekey|privkey)',
  String.raw`.*\.(key|p12|pfx|ppk|jks|keystore|keytab|kdbx|tfstate)`,
  // Certificates are for everybody.
  String.raw`(?!.*(cert|chain|dhparam)).*\.pem`,
];
const FOLDERS = [
  String.raw`\.(ssh|aws|azure|kube|gnupg|docker|password-store|kvagent-backups)|\.config/(gh|gcloud|op)`,
  'keyrings|system-connections|credentials|private|secrets',
];

/** On a whole path in small letters with slashes. */
export const SECRET_PATH = [
  `^/(${FILES.join('|')})$`,
  `(^|/)(${NAMES.map((name) => name.replaceAll('.*', '[^/]*')).join('|')})$`,
  `(^|/)(${FOLDERS.join('|')})(/|$)`,
].join('|');

const isSecret = new RegExp(SECRET_PATH);

/** Whether a file is likely to hold secrets, by its path alone: no link is followed. What is no path counts, too. */
export function isSensitiveFilePath(value: unknown): boolean {
  return typeof value !== 'string' || isSecret.test(value.replaceAll('\\', '/').toLowerCase());
}

/** For a file of this machine. The real paths of macOS begin with a "private" that makes nothing private. */
export function isSensitiveNativeFilePath(path: string, platform: NodeJS.Platform): boolean {
  const isSystemPath = platform === 'darwin' && path.startsWith('/private/');
  return isSensitiveFilePath(isSystemPath ? path.slice('/private'.length) : path);
}
