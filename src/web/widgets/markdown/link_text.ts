/**
 * Endings by which people recognise a host. Those of two letters belong to countries, except for some that
 * only files have.
 */
const ENDINGS =
  /\.(?:com|net|org|info|biz|edu|gov|mil|int|pro|name|app|dev|cloud|online|site|store|shop|tech|xyz|top|vip|club|ltd|page|link|live|blog|wiki|news|host|space|website|internal|local|lan|中国|中國|公司|网络|網絡|(?!cs|db|go|gz|hs|js|kt|rb|ts|vb)[a-z]{2})$/;
/** Endings of countries that are also common file extensions. */
const ENDINGS_OF_BOTH = /\.(?:cc|md|mk|pl|ps|py|rs|sh|so)$/;
const WITH_SCHEME = /[a-z][a-z\d+.-]*:\/\/(?:[^\s/?#]*@)?(\[[\d:a-f.]+\]|[^\s/?#:]+)\S*/g;
const NAME = /([\p{L}\p{N}-]+(?:\.[\p{L}\p{N}-]+)+)(?:[/:?#]\S*)?/gu;
/** Characters that reverse the text after them. */
const OVERRIDES = /[\u202D\u202E]/;

/** Whether the text of a link names another host than the one that the link leads to. */
export function isFalseText(text: string, address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { hostname, pathname } = new URL(address);
  const host = hostname || pathname.replace(/.*@/, '');
  // Invisible characters would split a name, and some characters only look like a dot.
  const read = text
    .replace(/\p{Cf}/gu, '')
    .normalize('NFKC')
    .toLowerCase();
  const isHost = (name: string) =>
    /^(\d+\.){3}\d+$/.test(name) ||
    (ENDINGS.test(name) && !(ENDINGS_OF_BOTH.test(name) && pathname.toLowerCase().endsWith(`/${name}`)));
  const hosts = [
    ...namesIn(read, WITH_SCHEME),
    ...namesIn(read.replace(WITH_SCHEME, ' '), NAME).filter(isHost),
  ];
  return OVERRIDES.test(text) || hosts.some((name) => !isSameHost(name, host));
}

const namesIn = (text: string, pattern: RegExp) => [...text.matchAll(pattern)].map(([, name = '']) => name);

/** Whether a name and a host are the same. Names in other alphabets look different in addresses. */
function isSameHost(name: string, host: string): boolean {
  const [one, other] = [name, host].map((written) => {
    const address = `http://${written}`;
    return (URL.canParse(address) ? new URL(address).hostname : written).replace(/^www\./, '');
  });
  return one === other;
}
