import { watchDebounced } from '@vueuse/core';
import { DRAFT_AFTER } from '../../files/editor/draft_delays';
import { registerOpenPart } from '../../open_parts';
import { dataOf, read } from './calls';
import type { AgentState } from './state';

/** Keeps what is written for the agent from one start of the program to the next. */
export function useAgentDrafts(state: AgentState) {
  const { agent } = window;
  /** The texts that are stored, by conversation. */
  const stored = new Map<string, string>();

  /** Reads the stored texts, and gives the conversation in which somebody was still writing. */
  async function readDrafts(): Promise<string | undefined> {
    const { items, lastWritten } = dataOf(await read(() => agent.drafts()));
    for (const { conversationId, text } of items) {
      stored.set(conversationId, text);
      if (!state.drafts.has(conversationId)) state.drafts.set(conversationId, text);
    }
    return lastWritten;
  }

  const textOf = (id: string) => state.drafts.get(id) ?? '';
  const findUnsaved = () =>
    [...new Set([...state.drafts.keys(), ...stored.keys()])].filter(
      (id) => textOf(id) !== (stored.get(id) ?? ''),
    );

  async function saveDrafts(): Promise<void> {
    for (const id of findUnsaved()) {
      const text = textOf(id);
      await agent.saveDraft(id, text);
      // A text that can't be stored is tried again with its next change. It never keeps the window open.
      stored.set(id, text);
    }
  }

  watchDebounced(() => [...state.drafts], saveDrafts, { debounce: DRAFT_AFTER });
  registerOpenPart({
    resourceKey: 'agent',
    tabId: '',
    hasUnsaved: () => findUnsaved().length > 0,
    async prepareClose() {
      await saveDrafts();
      return true;
    },
  });

  return { readDrafts };
}
