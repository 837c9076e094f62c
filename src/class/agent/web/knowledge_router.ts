import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import type { AgentPlatformCapability } from '../../../rules/agent_capabilities';

export interface AgentWebSearchRequest {
  query: string;
  /** Domains in lower case. An empty list allows all. */
  allowedDomains: string[];
  recencyDays?: number;
  maxResults: number;
}

export interface AgentWebSearchResult {
  title: string;
  url: string;
  /** Some words of the page. May be empty. */
  snippet: string;
  /** Name of the page's host. */
  source: string;
}

export interface AgentWebPage {
  /** The address after all redirects. */
  url: string;
  title: string;
  contentType: string;
  text: string;
  /** When the page was read, as ISO 8601 in UTC. */
  fetchedAt: string;
}

/** One way to the web, which may only search or only fetch. */
export interface AgentKnowledgeProvider {
  id: string;
  capabilities: readonly AgentPlatformCapability[];
  search?(request: AgentWebSearchRequest, signal: AbortSignal): Promise<AgentWebSearchResult[]>;
  fetch?(url: string, signal: AbortSignal): Promise<AgentWebPage>;
}

/** The tool call that needs the web. */
interface Caller {
  platformCapabilities: readonly AgentPlatformCapability[];
  signal: AbortSignal;
}

/** Lets a run reach the web as far as the person has allowed it. */
export class AgentKnowledgeRouter {
  constructor(private readonly providers: readonly AgentKnowledgeProvider[] = []) {}

  async search(caller: Caller, request: AgentWebSearchRequest): Promise<AgentWebSearchResult[]> {
    const able = this.providersFor(caller, 'knowledge.web.search').find((one) => one.search);
    return (able?.search ?? missing('knowledge.web.search')).call(able, request, caller.signal);
  }

  async fetch(caller: Caller, url: string): Promise<AgentWebPage> {
    const able = this.providersFor(caller, 'knowledge.web.fetch').find((one) => one.fetch);
    return (able?.fetch ?? missing('knowledge.web.fetch')).call(able, url, caller.signal);
  }

  private providersFor({ platformCapabilities }: Caller, capability: AgentPlatformCapability) {
    if (!platformCapabilities.includes(capability)) {
      throw new Refusal(say('AGENT_CAPABILITY_OFF', { capability }));
    }
    return this.providers.filter(({ capabilities }) => capabilities.includes(capability));
  }
}

function missing(capability: AgentPlatformCapability): never {
  throw new Refusal(say('AGENT_NO_KNOWLEDGE_SOURCE', { capability }));
}
