/**
 * Tells addresses that were there before from those that the agent has put together. Whoever has
 * `abandon-ability.example.com` looked up, or a page asked for, tells the host what stands in the address. So only
 * whole addresses count: with another path, an address is another one.
 */
import { hostAndPort } from '../../../rules/typed_address';
import { isThisMachine } from '../../trust/private_address';
import { normalizePublicWebUrl } from '../web/public_address';

/** The tools whose calls name an address, to which they then go. */
export const ADDRESS_TOOLS: readonly string[] = ['web_fetch', 'ssh_network_probe'];

/** Servers often listen on these. Any other port has to stand beside its host, since numbers can be a message. */
const USUAL_PORTS = [
  ...[21, 22, 25, 53, 80, 110, 143, 389, 443, 465, 587, 636, 993, 995],
  ...[1433, 1521, 3306, 5432, 6379, 8080, 8443, 9200, 27_017],
];
/** On other ports programs mostly speak without encryption, as those behind a web server do. */
const ENCRYPTED_PORTS = [443, 8443, 9443];

/** The page that a test of a connection asks for. */
export function probedPage({ host, port, scheme, path }: Record<string, unknown>) {
  const usual = scheme === 'http' ? 80 : 443;
  const asked = port === undefined ? usual : Number(port);
  const isPlain = scheme === undefined ? !ENCRYPTED_PORTS.includes(asked) : scheme === 'http';
  const page = typeof path === 'string' ? path : '/';
  const kind = isPlain ? 'http' : 'https';
  return {
    scheme: kind,
    port: asked,
    path: page,
    url: `${kind}://${hostAndPort(String(host), asked)}${page}`,
  };
}

const formOfHost = (host: string, port?: unknown): string =>
  port === undefined ? host.toLowerCase() : hostAndPort(host.toLowerCase(), Number(port));

const formsOfHost = (host: string, port: unknown): string[] =>
  USUAL_PORTS.includes(Number(port)) ? [formOfHost(host, port), formOfHost(host)] : [formOfHost(host, port)];

function formsOfPage(address: string): string[] {
  const { href, hash, pathname, search, hostname, port, protocol } = new URL(address);
  const page = href.slice(0, href.length - hash.length);
  if (pathname !== '/' || search !== '') return [page];
  const host = hostname.replace(/^\[(.*)\]$/, '$1');
  return [page, ...formsOfHost(host, port || (protocol === 'http:' ? 80 : 443))];
}

/**
 * The forms in which a text can hold the address of a call; undefined if the call sends nothing to anybody. Each
 * of them is enough.
 */
export function formsOfAddress(args: Record<string, unknown>): string[] | undefined {
  const { url, mode, host, port } = args;
  if (typeof host !== 'string') return formsOfPage(normalizePublicWebUrl(url));
  const name = host.trim();
  if (isThisMachine(name)) return undefined;
  if (mode === 'dns') return [formOfHost(name)];
  const page = probedPage(args);
  if (mode === 'http' && page.path !== '/') {
    // The path is sent as it is written, also where an address means another one by it.
    const written = page.url.replace(/^(http:\/\/[^/]*):80\/|^(https:\/\/[^/]*):443\//, '$1$2/');
    return URL.canParse(written) && new URL(written).href === written ? [written] : [];
  }
  return formsOfHost(name, mode === 'http' ? page.port : port);
}

/** People often leave out how an address begins. */
const WEB_ADDRESS =
  /(?:https?:\/\/|(?<![\w./@-])(?=[a-z\d-]{1,63}\.[a-z\d.-]{2,190}\/))[^\s<>"`\\，。；、！？（）《》「」]+/gi;
const HOST =
  /\[?((?:[\da-f]{0,4}:){2,7}[\da-f.]*)\]?(?::(\d+))?|([a-z\d_](?:[a-z\d_.-]*[a-z\d_])?)(?::(\d+))?/gi;

/** All addresses in a text, in the forms in which calls have them. */
export function addressesIn(text: string): Set<string> {
  const found = new Set<string>();
  for (const [written] of text.matchAll(WEB_ADDRESS)) {
    // Chinese goes on without a blank, and brackets and commas can be a part of the address or of the sentence.
    const readings = [written, written.replace(/[^!-~].*$/, ''), written.replace(/[)\]'*,;|].*$/, '')];
    for (const reading of readings) {
      const plain = reading.replace(/[.:!?'*,;)\]]+$/, '');
      const address = /^https?:/i.test(plain) ? plain : `https://${plain}`;
      if (URL.canParse(address)) for (const form of formsOfPage(address)) found.add(form);
    }
  }
  for (const [, ip, portOfIp, name, port] of text.matchAll(HOST)) {
    const host = ip ?? name ?? '';
    for (const one of [undefined, portOfIp ?? port]) found.add(formOfHost(host, one));
  }
  return found;
}
