const SENSITIVE_FILES = new Set(['/etc/shadow', '/etc/gshadow', '/etc/sudoers']);
const SENSITIVE_NAMES = [
  /^\.env($|\.)/,
  /^(\.netrc|\.npmrc|\.pypirc|credentials)$/,
  /^id_(rsa|dsa|ecdsa|ed25519)$/,
  /(_key|privatekey|privkey|\.pem|\.key|\.p12|\.pfx)$/,
];
const SENSITIVE_FOLDERS = new Set([
  '.ssh',
  '.aws',
  '.kube',
  '.gnupg',
  '.docker',
  'credentials',
  'private',
  'secrets',
]);

/** Whether a file is likely to hold secrets, by its path alone: no link is followed. What is no path counts, too. */
export function isSensitiveFilePath(value: unknown): boolean {
  if (typeof value !== 'string') return true;
  const path = value.replaceAll('\\', '/').toLowerCase();
  const segments = path.split('/');
  const name = segments.at(-1) ?? '';
  return (
    SENSITIVE_FILES.has(path) ||
    SENSITIVE_NAMES.some((pattern) => pattern.test(name)) ||
    segments.some((segment) => SENSITIVE_FOLDERS.has(segment))
  );
}

/** For a file of this machine. The real paths of macOS begin with a "private" that makes nothing private. */
export function isSensitiveNativeFilePath(path: string, platform: NodeJS.Platform): boolean {
  const isSystemPath = platform === 'darwin' && path.startsWith('/private/');
  return isSensitiveFilePath(isSystemPath ? path.slice('/private'.length) : path);
}
