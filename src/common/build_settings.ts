/**
 * What a build of the program sets: the addresses of the services behind it, and the text its field
 * cipher stands on. The addresses of our own services that are built in here lead nowhere on purpose; a build
 * that has such services replaces this file.
 */
export const buildSettings = {
  /** Base address of the cloud service, without a trailing slash. Development and tests bring a small one of their own. */
  api: process.env.KV_TERM_CLOUD ?? 'https://cloud.kelvo.invalid',
  /** The script that installs the panel on a server; its last path segment is "install.sh". */
  panelInstallScriptUrl:
    process.env.KV_TERM_PANEL_SCRIPT ?? 'https://download.kelvo.invalid/panel/install.sh',
  /** SHA-256 of that script, in hexadecimal: no other one is run with a server's highest rights. */
  panelInstallScriptDigest: process.env.KV_TERM_PANEL_SCRIPT_DIGEST ?? '0'.repeat(64),
  /** The word that this program and every panel share: it is part of what proves a request's origin. */
  panelSharedWord: 'kelvo panel request, first edition',
  /** Any public page that answers with status 200: a proxy works when it reaches it. */
  proxyTestPage: 'https://www.example.com/',
  /** Where the agent searches the web, and what the addresses of its results are written below. */
  webSearch: { host: 'www.bing.com', domain: 'bing.com' },
  /** Our own page: the web servers that the agent reads from are told whose program asks. */
  website: 'https://www.kelvo.invalid',
  /** Where each vendor of AI models answers. */
  aiVendors: {
    deepseek: 'https://api.deepseek.com',
    alibaba: 'https://dashscope.aliyuncs.com/compatible-mode/v1',
    alibabaTokenPlan: 'https://token-plan.cn-beijing.maas.aliyuncs.com/compatible-mode/v1',
    moonshot: 'https://api.moonshot.cn',
    zhipu: 'https://open.bigmodel.cn',
    openai: 'https://api.openai.com',
    anthropic: 'https://api.anthropic.com',
    google: 'https://generativelanguage.googleapis.com',
  },
  /** A public resolver that answers over HTTPS. It is reached by its number, since names are what it is asked for. */
  nameService: { address: 'https://1.1.1.1/dns-query', host: 'cloudflare-dns.com' },
  /** Must never change once values are stored: they travel between installations in encrypted form. */
  cipherText: 'kelvo-term field cipher, first edition',
};

/** Whether a service address is a real one. */
export function isConfigured(address: string): boolean {
  return !new URL(address).hostname.endsWith('.invalid');
}
