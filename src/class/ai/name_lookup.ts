import { lookup as askSystem } from 'node:dns';
import { isIP, type LookupFunction } from 'node:net';
import type { Dispatcher } from 'undici';
import { buildSettings } from '../../common/build_settings';
import { CodedError } from '../../common/errors';
import { lazy } from '../../common/lazy';
import { isPlainRecord } from '../../rules/records';
import type { AiProviderRow, AiVendorTemplate } from '../../types/ai_provider';
import { undici } from './http_library';
import { AI_VENDOR_TEMPLATES } from './vendor_catalogue';

const QUERY_LIMIT_MS = 5000;

type Family = 4 | 6;

interface NameAddress {
  address: string;
  family: Family;
  /** For how many seconds the address holds. */
  ttl: number;
}

export type ResolveName = (hostname: string, family?: Family) => Promise<NameAddress[]>;

/** For the hosts of these vendors, only the public resolver is asked. */
const GUARDED_HOSTS = new Map(
  AI_VENDOR_TEMPLATES.filter(({ dnsPolicy }) => dnsPolicy === 'cloudflare_doh').map((template) => [
    template.vendor,
    officialHosts(template),
  ]),
);

function officialHosts(template: AiVendorTemplate): Set<string> {
  const addresses = [
    template.officialBaseUrl,
    ...(template.officialBaseUrlOptions ?? []).map(({ baseUrl }) => baseUrl),
    template.officialChatCompletionsUrl,
    template.officialModelsUrl,
  ];
  return new Set(addresses.flatMap((address) => (address ? [new URL(address).hostname] : [])));
}

const normalHost = (hostname: string) =>
  hostname
    .trim()
    .toLowerCase()
    .replace(/^\[(.*)\]$/, '$1');

export const isGuarded = (
  { source, vendor }: Pick<AiProviderRow, 'source' | 'vendor'>,
  hostname: string,
): boolean => source === 'official' && (GUARDED_HOSTS.get(vendor)?.has(normalHost(hostname)) ?? false);

/** Finds the addresses of a provider's hosts, for connections that are made from here. */
export function createAiLookup(
  provider: Pick<AiProviderRow, 'source' | 'vendor'>,
  resolveViaDoh: ResolveName = createCloudflareDohResolver(directAgent()),
  systemLookup: LookupFunction = askSystem as LookupFunction,
): LookupFunction {
  /** For each host, the address that comes next, so that connections spread over all of them. */
  const turns = new Map<string, number>();

  async function findAddresses(hostname: string, family: Family | undefined): Promise<NameAddress[]> {
    const found = await resolveViaDoh(normalHost(hostname), family);
    const usable = found.filter((one) => !family || one.family === family);
    if (usable.length === 0) {
      throw new CodedError(`Cloudflare DoH returned no usable records for ${hostname}`, 'ENODATA');
    }
    return usable.toSorted(
      (one, other) => one.family - other.family || one.address.localeCompare(other.address),
    );
  }

  function nextOf(addresses: NameAddress[], key: string): NameAddress | undefined {
    const turn = (turns.get(key) ?? 0) % addresses.length;
    turns.set(key, (turn + 1) % addresses.length);
    return addresses[turn];
  }

  return (hostname, options, callback) => {
    if (!isGuarded(provider, hostname)) return systemLookup(hostname, options, callback);
    const asked = typeof options === 'number' ? { family: options } : options;
    const family = asked.family === 4 || asked.family === 6 ? asked.family : undefined;
    findAddresses(hostname, family).then(
      (addresses) => {
        if (asked.all) return callback(null, addresses);
        const next = nextOf(addresses, `${normalHost(hostname)}|${family ?? 0}`);
        callback(null, next?.address ?? '', next?.family);
      },
      (error) => callback(error, '', 0),
    );
  };
}

/** Makes a function that asks the public resolver, and keeps each answer for as long as that allows. */
export function createCloudflareDohResolver(dispatcher: Dispatcher): ResolveName {
  const known = new Map<string, { expiresAt: number; addresses: NameAddress[] }>();
  const underWay = new Map<string, Promise<NameAddress[]>>();

  async function ask(key: string, host: string, family: Family): Promise<NameAddress[]> {
    const addresses = await fetchCloudflareDoh(host, family, dispatcher);
    const seconds = Math.min(...addresses.map(({ ttl }) => ttl));
    known.set(key, { expiresAt: Date.now() + seconds * 1000, addresses });
    return addresses;
  }

  async function resolveFamily(host: string, family: Family): Promise<NameAddress[]> {
    const key = `${host}|${family}`;
    const answer = known.get(key);
    if (answer && answer.expiresAt > Date.now()) return answer.addresses;
    const running = underWay.get(key) ?? ask(key, host, family).finally(() => underWay.delete(key));
    underWay.set(key, running);
    return running;
  }

  return async (hostname, family) => {
    const host = normalHost(hostname);
    if (family) return resolveFamily(host, family);
    const both = await Promise.allSettled([resolveFamily(host, 4), resolveFamily(host, 6)]);
    const found = both.flatMap((one) => (one.status === 'fulfilled' ? one.value : []));
    if (found.length === 0 && both[0].status === 'rejected') throw both[0].reason;
    return found;
  };
}

const RECORD = { 4: { name: 'A', type: 1 }, 6: { name: 'AAAA', type: 28 } } as const;
const STATUS = { none: -1, fine: 0, noSuchName: 3 };

async function fetchCloudflareDoh(
  host: string,
  family: Family,
  dispatcher: Dispatcher,
): Promise<NameAddress[]> {
  const { address, host: serviceHost } = buildSettings.nameService;
  const { name, type } = RECORD[family];
  const { statusCode, body } = await undici().request(address, {
    dispatcher,
    query: { name: host, type: name },
    headers: {
      accept: 'application/dns-json',
      host: serviceHost,
      'user-agent': 'kv-term-ai-dns/3.0',
    },
    signal: AbortSignal.timeout(QUERY_LIMIT_MS),
  });
  const text = await body.text();
  if (statusCode !== 200) throw new Error(`Cloudflare DoH answered with HTTP ${statusCode}`);
  const answer: unknown = JSON.parse(text);
  const { Status: status = STATUS.none, Answer: records } = isPlainRecord(answer) ? answer : {};
  if (status === STATUS.noSuchName) {
    throw new CodedError(`Cloudflare DoH returned NXDOMAIN for ${host}`, 'ENOTFOUND');
  }
  if (status !== STATUS.fine) {
    throw new CodedError(`Cloudflare DoH returned status ${status} for ${host}`, 'EAI_AGAIN');
  }
  const addresses = new Map<string, NameAddress>();
  for (const record of Array.isArray(records) ? records.filter(isPlainRecord) : []) {
    const found = String(record.data).trim();
    if (record.type !== type || isIP(found) !== family || addresses.has(found)) continue;
    addresses.set(found, { address: found, family, ttl: lifetime(record.TTL) });
  }
  if (addresses.size === 0) {
    throw new CodedError(`Cloudflare DoH returned no usable ${name} records for ${host}`, 'ENODATA');
  }
  return [...addresses.values()];
}

/** For how many seconds a record holds. */
function lifetime(value: unknown): number {
  const seconds = Number(value ?? 1);
  return Number.isNaN(seconds) ? 60 : Math.max(1, seconds);
}

/** One connection to the resolver serves every provider that has no proxy. */
const directAgent = lazy(() => new (undici().Agent)({ connect: nameServiceTls() }));

/** The resolver is reached by its IP address, while its certificate is for its name. */
export const nameServiceTls = () => ({ servername: buildSettings.nameService.host });
