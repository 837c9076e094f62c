/** What is likely to hold secrets, as parts of one expression that scripts in other languages can use, too. */
const FILES = [
  '(etc|backups)/(g?shadow-?|passwd-|group-)',
  String.raw`etc/(sudoers|security/opasswd|krb5\.keytab|mysql/debian\.cnf|ipsec\.secrets|master\.passwd)`,
  String.raw`etc/(ppp/(chap|pap)-secrets|wpa_supplicant/.*\.conf|wireguard/.*|kubernetes/.*\.conf)`,
];
const NAMES = [
  String.raw`.*\.env([-_.].*)?`,
  // Of programs that log in by themselves.
  String.raw`[._]netrc|\.npmrc|\.pypirc|\.git-credentials|\.dockercfg|\.s3cfg|\.boto|\.vault[-_].*|\.?htpasswd`,
  String.raw`\.pgpass|pgpass\.conf|\.my\.cnf|\.mylogin\.cnf|credentials(\.(toml|json|db|xml|tfrc\.json))?`,
  String.raw`rclone\.conf|\.?smbcredentials|\.?msmtprc|\.fetchmailrc|\.authinfo|\.envrc|kubeconfig|k3s\.yaml`,
  String.raw`.*sasl_passwd(\.db)?|passwd\.client|\.acme\.sh/account\.conf|composer/auth\.json`,
  // Commands that people have typed, passwords among them.
  String.raw`\.[a-z0-9_]*history|fish_history|consolehost_history\.txt|\.lesshst|\.viminfo`,
  // Of browsers.
  String.raw`login data|cookies(\.sqlite)?|key[34]\.db|logins\.json`,
  // Such as a container reads its passwords from.
  String.raw`.*[-_.](password|passwd|secret|token)(\.txt)?|secrets/[^/.]+(\.txt)?|secrets?\.(ya?ml|json|toml|env)`,
  'id_(rsa|dsa|ecdsa|ed25519).*|.*(_key|privatekey|privkey)',
  String.raw`.*\.(key|p12|pfx|ppk|jks|keystore|keytab|kdbx|tfstate)`,
  // Certificates are for everybody.
  String.raw`(?!.*(cert|chain|dhparam|bundle|public)|(.*[-_.])?ca[-_.]).*\.pem|(?!.*pub).*key.*\.pem`,
];
/** Editors and careful people leave such copies. */
const COPY = '(~|#|[-_. ]((bak|backup|old|orig|save|copy|prev|tmp|sw[nop])[0-9]*|[0-9]+))*';
const FOLDERS = [
  String.raw`\.(ssh|aws|azure|kube|gnupg|docker|password-store|kvagent-backups)|\.config/(gh|gcloud|op|rclone|kv-term)`,
  'keyrings|keychains|system-connections|run/(secrets|credentials)',
  String.raw`(ssl|tls|pki|ca|ipsec\.d|swanctl)/private`,
  // Elsewhere these are the names of web pages, too.
  '(root|(home|users)/[^/]+)/(private|secrets|credentials)',
];
/** Whatever else would speak against them. */
const FOR_EVERYBODY = [
  String.raw`.*/(certs|ca-certificates)/[^/]*\.(pem|crt|cer)`,
  String.raw`.*\.(pub|example|sample|dist|template)`,
];

const withinName = (pattern: string) => pattern.replaceAll('.*', '[^/]*');

/** On a whole path in small letters with slashes. */
export const SECRET_PATH = [
  `^(?!(${FOR_EVERYBODY.join('|')})$)(`,
  [
    // Of each thread, too, and of what a program has in memory.
    '/proc/(.*/(environ|mem)|kcore)$',
    `(.*/)?(${FILES.map(withinName).join('|')})${COPY}$`,
    `(.*/)?[.#]?(${NAMES.map(withinName).join('|')})${COPY}$`,
    `(.*/)?(${FOLDERS.join('|')})(/|$)`,
  ].join('|'),
  ')',
].join('');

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
