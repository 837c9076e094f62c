import type { AgentConversationDTO } from '../../../types/agent_contract';
import { type AgentCalls, dataOf, read } from './calls';
import type { AgentState } from './state';

/** How many conversations a list begins with, and how many more come when it is scrolled to its end. */
const AT_ONCE = 100;

/** Names in the state, first for conversations in use and then for archived ones. */
const LISTS = [
  { items: 'conversations', hasMore: 'hasMoreConversations' },
  { items: 'archivedConversations', hasMore: 'hasMoreArchived' },
] as const;

/** The lists of conversations in use and of archived ones, as far as they are read. */
export function useConversationLists(state: AgentState, { attempt }: AgentCalls) {
  const { agent } = window;
  let readingOn: Promise<unknown> | undefined;

  async function readList(archived: 0 | 1, known: readonly AgentConversationDTO[]): Promise<void> {
    const { items, hasMore } = LISTS[archived];
    const answer = await read(() => agent.conversations(AT_ONCE, archived === 1, known.length));
    const next = dataOf(answer).items;
    state[items] = merge(known, next);
    state[hasMore] = next.length === AT_ONCE;
  }

  /** Reads the next older conversations of a list. The list may call this on every step of its scrolling. */
  async function readMoreConversations(isArchive: boolean): Promise<void> {
    const archived = isArchive ? 1 : 0;
    const { items, hasMore } = LISTS[archived];
    if (!state[hasMore]) return;
    readingOn ??= attempt(() => readList(archived, state[items])).finally(() => {
      readingOn = undefined;
    });
    await readingOn;
  }

  /** Reads both lists again from their beginning. */
  async function reloadConversations(): Promise<void> {
    await readList(0, []);
    if (state.archivedConversations.length > 0) await readList(1, []);
  }

  async function showArchivedView(): Promise<void> {
    state.panelView = 'archived';
    if (state.archivedConversations.length > 0) return;
    state.loadingArchived = true;
    await readMoreConversations(true);
    state.loadingArchived = false;
  }

  /**
   * Puts a conversation in its place in the right list. One that is older than all that are read appears when
   * the list is read on.
   */
  function upsertConversation(conversation: AgentConversationDTO): void {
    removeFromLists(conversation.id);
    const { items, hasMore } = LISTS[conversation.archived];
    const list = merge(state[items], [conversation]);
    if (!state[hasMore] || list.at(-1) !== conversation) state[items] = list;
  }

  function removeFromLists(id: string): void {
    for (const { items } of LISTS) state[items] = state[items].filter((one) => one.id !== id);
  }

  return {
    readMoreConversations,
    reloadConversations,
    showArchivedView,
    upsertConversation,
    removeFromLists,
  };
}

/**
 * Pinned conversations come first, then the latest. Where both lists have one, the record in `newer` is
 * taken.
 */
function merge(older: readonly AgentConversationDTO[], newer: readonly AgentConversationDTO[]) {
  const byId = new Map([...older, ...newer].map((conversation) => [conversation.id, conversation]));
  return [...byId.values()].sort(
    (one, other) =>
      other.pinned - one.pinned ||
      compare(other.lastMessageAt, one.lastMessageAt) ||
      compare(other.updatedAt, one.updatedAt),
  );
}

const compare = (one: string, other: string) => Number(one > other) - Number(one < other);
