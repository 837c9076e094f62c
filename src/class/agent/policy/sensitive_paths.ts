/** Paths that are likely to hold secrets, as expressions that scripts in other languages can use, too. */
const FILES = [
  '(etc|backups)/(g?shadow-?|passwd-|group-)',
  String.raw`etc/(sudoers|security/opasswd|krb5\.keytab|mysql/debian\.cnf|ipsec\.secrets|master\.passwd)`,
  String.raw`etc/(ppp/(chap|pap)-secrets|wpa_supplicant/.*\.conf|wireguard/.*|kubernetes/.*\.conf)`,
];
const NAMES = [
  String.raw`.*\.env([-_.].*)?`,
  // Settings of programs that log in by themselves.
  String.raw`[._]netrc|\.npmrc|\.pypirc|\.git-credentials|\.dockercfg|\.s3cfg|\.boto|\.vault[-_].*|\.?htpasswd`,
  String.raw`\.pgpass|pgpass\.conf|\.my\.cnf|\.mylogin\.cnf|credentials(\.(toml|json|db|xml|tfrc\.json))?`,
  String.raw`rclone\.conf|\.?smbcredentials|\.?msmtprc|\.fetchmailrc|\.authinfo|\.envrc|kubeconfig|k3s\.yaml`,
  String.raw`.*sasl_passwd(\.db)?|passwd\.client|\.acme\.sh/account\.conf|composer/auth\.json`,
  // Commands that people have typed, passwords among them.
  String.raw`\.[a-z0-9_]*history|fish_history|consolehost_history\.txt|\.lesshst|\.viminfo`,
  // Passwords and cookies of browsers.
  String.raw`login data|cookies(\.sqlite)?|key[34]\.db|logins\.json`,
  // Files from which containers read their passwords.
  String.raw`.*[-_.](password|passwd|secret|token)(\.txt)?|secrets/[^/.]+(\.txt)?|secrets?\.(ya?ml|json|toml|env)`,
  'id_(rsa|dsa|ecdsa|ed25519).*|.*(_key|privatekey|privkey)',
  String.raw`.*\.(key|p12|pfx|ppk|jks|keystore|keytab|kdbx|tfstate)`,
  // Passwords that people have written down, or browsers have exported.
  String.raw`(.*passwords.*|(.* )?password|.*密[码碼].*)\.(txt|text|md|rtf|docx?|odt|csv|tsv|xlsx?|ods|numbers)`,
  // Other PEM files are mostly certificates, which are for everybody.
  String.raw`(?!.*(cert|chain|dhparam|bundle|public)|(.*[-_.])?ca[-_.]).*\.pem|(?!.*pub).*key.*\.pem`,
];
/** Endings of copies that editors and careful people leave. */
const COPY = '(~|#|[-_. ]((bak|backup|old|orig|save|copy|prev|tmp|sw[nop])[0-9]*|[0-9]+))*';
/**
 * People's own folders right below a home. Within projects, folders of these names also hold code that deals
 * with secrets.
 */
const PRIVATE = 'private|secrets|credentials';
const FOLDERS = [
  String.raw`\.(ssh|aws|azure|kube|gnupg|docker|password-store|kvagent-backups)|\.config/(gh|gcloud|op|rclone|kv-term)`,
  // Key rings of a person. Those of the whole system only prove who has made a package.
  String.raw`\.[^/]+(/share)?/keyrings|keychains|system-connections|run/(secrets|credentials)`,
  String.raw`(ssl|tls|pki|ca|ipsec\.d|swanctl)/private`,
  `(root|(home|users)/[^/]+)/(${PRIVATE})`,
];
const SOURCE_CODE = [
  'astro bash bat c cc cjs clj cmd cpp cs css cts cxx dart erb erl ex exs fish fs go groovy h hh hpp hs htm html java jl js',
  'jsx kt kts less lua m mjs mm mts php phtml pl pm ps1 py pyi r rb rs sass scala scss sh svelte swift ts tsx twig vb vue zsh',
].flatMap((line) => line.split(' '));
/** Folders of web servers, where pages and settings have such names, too. */
const OF_WEB_SERVERS = '/(var|srv)/www/|(/usr/local)?/etc/(nginx|openresty|apache2|httpd|lighttpd|caddy)/';
/** Files that are for everybody, whatever else their paths look like. */
const FOR_EVERYBODY = [
  String.raw`.*/(certs|ca-certificates)/[^/]*\.(pem|crt|cer)|/etc/pam\.d/.*`,
  String.raw`.*\.(pub|example|sample|dist|template)`,
];

const withinName = (pattern: string) => pattern.replaceAll('.*', '[^/]*');

const unlessForEverybody = (patterns: readonly string[]) =>
  `^(?!(${FOR_EVERYBODY.join('|')})$)(${patterns.join('|')})`;

/** To be tested on a whole path in small letters with slashes. In a folder that matches, all is secret. */
export const SECRET_PATH = unlessForEverybody([
  // The variables and the memory of programs, also by thread.
  '/proc/(.*/(environ|mem)|kcore)$',
  `(.*/)?(${FILES.map(withinName).join('|')})${COPY}$`,
  `(.*/)?[.#]?(${NAMES.map(withinName).join('|')})${COPY}$`,
  `(.*/)?(${FOLDERS.join('|')})(/|$)`,
]);

/**
 * Like `SECRET_PATH`, but source code in these folders isn't secret. A single word doesn't count as a folder,
 * because commands are full of them.
 */
export const PRIVATE_PATH = unlessForEverybody([
  String.raw`(?!${OF_WEB_SERVERS}|.*\.(${SOURCE_CODE.join('|')})$)(.*/(${PRIVATE})(/|$)|(${PRIVATE})/)`,
]);

const secret = new RegExp(SECRET_PATH);
const personal = new RegExp(PRIVATE_PATH);

const keyOf = (path: string) => path.replaceAll('\\', '/').toLowerCase();

/**
 * Whether a file is likely to hold secrets, by its path alone: no link is followed. A value that is no path
 * counts, too.
 */
export const isSensitiveFilePath = (value: unknown): boolean =>
  typeof value !== 'string' || secret.test(keyOf(value)) || personal.test(keyOf(value));

/** Whether a folder holds nothing but secrets, so that a search skips it. */
export const holdsOnlySecrets = (path: string): boolean => secret.test(keyOf(path));

/**
 * The same for a file of this machine. On macOS, real paths begin with `/private`, which makes nothing
 * private.
 */
export function isSensitiveNativeFilePath(path: string, platform: NodeJS.Platform): boolean {
  const isSystemPath = platform === 'darwin' && path.startsWith('/private/');
  return isSensitiveFilePath(isSystemPath ? path.slice('/private'.length) : path);
}
