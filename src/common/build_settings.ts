/**
 * Settings that a build of the program can change: the addresses of the services behind it, and the text from
 * which the key for encrypted fields is derived. The addresses of the program's own services lead nowhere on
 * purpose; a build for which such services exist replaces this file.
 */
export const buildSettings = {
  /**
   * Base address of the cloud service, without a slash at the end. Development and tests set the address of a
   * small service of their own.
   */
  api: process.env.KV_TERM_CLOUD ?? 'https://cloud.kelvo.invalid',
  /** The script that installs the panel on a server; its last path segment is "install.sh". */
  panelInstallScriptUrl:
    process.env.KV_TERM_PANEL_SCRIPT ?? 'https://download.kelvo.invalid/panel/install.sh',
  /**
   * SHA-256 of that script, in hexadecimal digits. Only a script with this digest is run, since it runs as
   * root on a server.
   */
  panelInstallScriptDigest: process.env.KV_TERM_PANEL_SCRIPT_DIGEST ?? '0'.repeat(64),
  /**
   * A word that this program and all panels know. It is a part of the proof that a request comes from the
   * program.
   */
  panelSharedWord: 'kelvo panel request, first edition',
  /**
   * Any public page that answers with status 200. A proxy counts as working when this page can be read
   * through it.
   */
  proxyTestPage: 'https://www.example.com/',
  /** The host at which the agent searches the web, and the domain of the redirects in its results. */
  webSearch: { host: 'www.bing.com', domain: 'bing.com' },
  /**
   * The program's own web site. It is sent to web servers from which the agent reads, so that they know which
   * program is asking.
   */
  website: 'https://www.kelvo.invalid',
  /** The base address of each vendor of AI models. */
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
  /** A public DNS resolver over HTTPS. Its address is a number, since a name would need a resolver first. */
  nameService: { address: 'https://1.1.1.1/dns-query', host: 'cloudflare-dns.com' },
  /**
   * The text from which the key for encrypted fields is derived. It must never change once values are stored:
   * they are exchanged between installations in encrypted form.
   */
  cipherText: 'kelvo-term field cipher, first edition',
};

/** Whether a service address is a real one. */
export function isConfigured(address: string): boolean {
  return !new URL(address).hostname.endsWith('.invalid');
}
