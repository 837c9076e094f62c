/**
 * What a build of the program sets: the addresses of the services behind it, and the text its field
 * cipher stands on. The addresses built in here lead nowhere on purpose; a build that has such
 * services replaces this file.
 */
export const buildSettings = {
  /** Base address of the cloud service, without a trailing slash. Development and tests bring a small one of their own. */
  api: process.env.KV_TERM_CLOUD ?? 'https://cloud.kelvo.invalid',
  /** The script that installs the panel on a server; its last path segment is "install.sh". */
  panelInstallScriptUrl: 'https://download.kelvo.invalid/panel/install.sh',
  /** Any public page that answers with status 200: a proxy works when it reaches it. */
  proxyTestPage: 'https://www.example.com/',
  /** Must never change once values are stored: they travel between installations in encrypted form. */
  cipherText: 'kelvo-term field cipher, first edition',
};

/** Whether a service address is a real one. */
export function isConfigured(address: string): boolean {
  return !new URL(address).hostname.endsWith('.invalid');
}
