import type { AgentConversationDTO } from '../../../types/agent_contract';

export interface BulkCounts {
  done: number;
  failed: number;
  skipped: number;
}

export interface ConversationChanges {
  title?: string;
  pinned?: 0 | 1;
  archived?: 0 | 1;
}

/** The conversations: read on, opened, named, put away and deleted. */
export function useAgentConversations() {
  async function selectConversation(_id: string): Promise<void> {}

  /** The next task begins one. Nothing happens while a task of the active one is still to go on. */
  function newConversation(): void {}

  /** The next older ones of the list, once it is scrolled to its end. */
  async function readMoreConversations(_archived: boolean): Promise<void> {}

  /** The next older runs of the active conversation, once it is scrolled to its beginning. */
  async function readOlderRuns(): Promise<void> {}

  /** True on success; otherwise `state.error` says why, as with all that follow. */
  async function updateConversation(_id: string, _changes: ConversationChanges): Promise<boolean> {
    return false;
  }

  async function restoreConversation(_id: string): Promise<boolean> {
    return false;
  }

  async function showArchivedView(): Promise<void> {}

  /** What went with it, or undefined on failure. */
  async function deleteConversation(_id: string): Promise<{ runs: number; events: number } | undefined> {
    return undefined;
  }

  function canArchive(_conversation: AgentConversationDTO): boolean {
    return false;
  }

  function canDelete(_conversation: AgentConversationDTO): boolean {
    return false;
  }

  /** One after the other. Undefined for none, and while another one runs, like the next two. */
  async function bulkArchive(_ids: readonly string[]): Promise<BulkCounts | undefined> {
    return undefined;
  }

  async function bulkRestore(_ids: readonly string[]): Promise<BulkCounts | undefined> {
    return undefined;
  }

  async function bulkDelete(_ids: readonly string[]): Promise<BulkCounts | undefined> {
    return undefined;
  }

  return {
    selectConversation,
    newConversation,
    readMoreConversations,
    readOlderRuns,
    updateConversation,
    restoreConversation,
    showArchivedView,
    deleteConversation,
    canArchive,
    canDelete,
    bulkArchive,
    bulkRestore,
    bulkDelete,
  };
}
