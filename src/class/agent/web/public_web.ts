import { buildSettings } from '../../../common/build_settings';
import {
  type AgentKnowledgeProvider,
  AgentKnowledgeRouter,
  type AgentWebPage,
  type AgentWebSearchRequest,
  type AgentWebSearchResult,
} from './knowledge_router';
import { readPageContent, readSearchHits } from './page_reader';
import { normalizePublicWebUrl } from './public_address';
import { PublicPages } from './public_page';

const MAX_RESULT_PAGE_BYTES = 768 * 1024;

/** How the search service is asked for the past day, week and month. */
const RECENT = [
  { days: 1, filter: 'ex1:"ez1"' },
  { days: 7, filter: 'ex1:"ez2"' },
  { days: 31, filter: 'ex1:"ez3"' },
];

/** Searches the web by a public service's own page, and reads what is found. */
export class PublicWebKnowledgeProvider implements AgentKnowledgeProvider {
  readonly id = 'public-web';
  readonly capabilities = ['knowledge.web.search', 'knowledge.web.fetch'] as const;

  constructor(private readonly pages = new PublicPages()) {}

  async search(
    { query, allowedDomains, recencyDays, maxResults }: AgentWebSearchRequest,
    signal: AbortSignal,
  ): Promise<AgentWebSearchResult[]> {
    const filters = RECENT.find(({ days }) => recencyDays !== undefined && recencyDays <= days)?.filter;
    const parameters = new URLSearchParams({ q: query, ...(filters && { filters }) });
    const address = `https://${buildSettings.webSearch.host}/search?${parameters}`;
    const hits = await readSearchHits(await this.pages.get(address, signal, MAX_RESULT_PAGE_BYTES), signal);
    const results = hits.flatMap(({ title, link, snippet }) => {
      const url = targetOf(link);
      const source = url && new URL(url).hostname;
      const isWanted =
        source && (allowedDomains.length === 0 || allowedDomains.some((domain) => isBelow(source, domain)));
      return isWanted ? [{ title, url, snippet, source }] : [];
    });
    return results.slice(0, maxResults);
  }

  async fetch(url: string, signal: AbortSignal): Promise<AgentWebPage> {
    const page = await this.pages.get(url, signal);
    const { title, text } = await readPageContent(page, signal);
    const { contentType } = page;
    return {
      url: page.url,
      title: title || page.url,
      contentType,
      text,
      fetchedAt: new Date().toISOString(),
    };
  }
}

export const createCurrentAgentKnowledgeRouter = () =>
  new AgentKnowledgeRouter([new PublicWebKnowledgeProvider()]);

const isBelow = (host: string, domain: string) => host === domain || host.endsWith(`.${domain}`);

/**
 * The real address behind a link. The service counts clicks by addresses of its own, which carry the real
 * one. Empty for a link that leads nowhere.
 */
function targetOf(link: string): string {
  if (!URL.canParse(link)) return '';
  const { hostname, pathname, searchParams } = new URL(link);
  const isCounted = isBelow(hostname, buildSettings.webSearch.domain) && pathname === '/ck/a';
  const [, written = ''] = /^a1(.*)$/.exec(searchParams.get('u') ?? '') ?? [];
  try {
    return normalizePublicWebUrl(isCounted ? Buffer.from(written, 'base64url').toString() : link);
  } catch {
    return '';
  }
}
