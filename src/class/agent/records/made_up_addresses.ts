import { and, eq, inArray, ne, notInArray } from 'drizzle-orm';
import { AgentArtifact } from '../../../entity/agent_artifact';
import { AgentRun } from '../../../entity/agent_conversation';
import { AgentToolCall } from '../../../entity/agent_tool_call';
import { isPlainRecord } from '../../../rules/records';
import { parseJson } from '../../parse_json';
import { ADDRESS_TOOLS, addressesIn, formsOfAddress } from '../policy/known_addresses';
import { isOfConversation } from './conversation_runs';
import { agentDatabase } from './database';

/** The type of the texts of web pages that a run has read. */
export const WEB_SOURCE = 'web_source';

/**
 * A page could list an address for each word there is, so that the choice among them tells a secret as well. So many
 * requests to such addresses tell next to nothing.
 */
const MOST_BY_PAGES = 5;

/**
 * Whether the address in the arguments of a call may hold what the agent has read on a machine. It can't if somebody
 * else has written it as it is: the person, a search result or a web page. `instructions` are those of the person and
 * of this program.
 */
export function isMadeUpAddress(runId: string, args: Record<string, unknown>, instructions: string): boolean {
  const forms = formsOfAddress(args);
  if (!forms || !knowsMachines(runId)) return false;
  const results = foundAddresses(runId);
  // Only the page of a search result is given. The choice of a port could tell its host something.
  const pages = results.flatMap((url) => [...addressesIn(url)]).filter((form) => form.includes('://'));
  const given = [...[instructions, ...tasksOf(runId)].map(addressesIn), new Set(pages)];
  const isGiven = (some: readonly string[]) => given.some((known) => some.some((form) => known.has(form)));
  if (isGiven(forms)) return false;
  const isOnPage = [...results, ...pagesOf(runId)].some((text) => {
    const known = addressesIn(text);
    return forms.some((form) => known.has(form));
  });
  if (!isOnPage) return true;
  const earlier = callsOf(runId, ADDRESS_TOOLS).filter(({ approval }) => approval === 'not_required');
  const byPages = earlier.map(formsOfCall).filter((some) => some && !isGiven(some));
  return byPages.length >= MOST_BY_PAGES;
}

/** As `formsOfAddress` gives them. None for a call that was refused for its address, or is stored without a part of it. */
function formsOfCall({ arguments: args }: { arguments: string }): string[] | undefined {
  try {
    return formsOfAddress(recordIn(args));
  } catch {
    return [];
  }
}

/** Whether the model may have learnt something of a machine, in this conversation or from another one. */
function knowsMachines(runId: string): boolean {
  const { id, status, targetRef } = AgentToolCall;
  const hasBegun = notInArray(status, ['pending', 'waiting_approval', 'denied', 'cancelled']);
  const isOnMachine = and(isOfConversation(AgentToolCall.runId, runId), ne(targetRef, ''), hasBegun);
  const isReminded = and(isOfConversation(AgentRun.id, runId), eq(AgentRun.isReminded, 1));
  const database = agentDatabase();
  return Boolean(
    database.select({ id }).from(AgentToolCall).where(isOnMachine).get() ??
      database.select({ id: AgentRun.id }).from(AgentRun).where(isReminded).get(),
  );
}

/** All that the person has asked for in the conversation of a run. */
export const tasksOf = (runId: string): string[] =>
  agentDatabase()
    .select({ task: AgentRun.task })
    .from(AgentRun)
    .where(isOfConversation(AgentRun.id, runId))
    .all()
    .map(({ task }) => task);

const callsOf = (runId: string, tools: readonly string[]) =>
  agentDatabase()
    .select()
    .from(AgentToolCall)
    .where(and(isOfConversation(AgentToolCall.runId, runId), inArray(AgentToolCall.toolName, [...tools])))
    .all();

const pagesOf = (runId: string): string[] =>
  agentDatabase()
    .select({ content: AgentArtifact.content })
    .from(AgentArtifact)
    .where(and(isOfConversation(AgentArtifact.runId, runId), eq(AgentArtifact.type, WEB_SOURCE)))
    .all()
    .map(({ content }) => content);

/** The addresses of search results. What the model has searched for stands beside them and doesn't count. */
function foundAddresses(runId: string): string[] {
  return callsOf(runId, ['web_search']).flatMap(({ output }) => {
    const { results } = recordIn(JSON.stringify(recordIn(output).data));
    return Array.isArray(results) ? results.filter(isPlainRecord).map(({ url }) => String(url)) : [];
  });
}

function recordIn(json: string | undefined): Record<string, unknown> {
  const value = json && parseJson(json);
  return isPlainRecord(value) ? value : {};
}
