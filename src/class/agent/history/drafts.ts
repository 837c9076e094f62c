import { desc, eq, max } from 'drizzle-orm';
import { AgentConversation } from '../../../entity/agent_conversation';
import { AgentDraft } from '../../../entity/agent_draft';
import { findRow, saveRow } from '../../database/rows';
import { agentDatabase, withAgentTransaction } from '../records/database';
import { versioned } from '../records/page_records';

/**
 * What is written for the agent and not sent yet. `lastWritten` is the conversation in which somebody was writing
 * last, unless they have started a task since.
 */
export function listDrafts() {
  const database = agentDatabase();
  const drafts = database.select().from(AgentDraft).orderBy(desc(AgentDraft.updatedTime)).all();
  // A text is empty if it was encrypted under a lock whose password was forgotten.
  const readable = drafts.filter(({ text }) => text !== '');
  const latestTask = database
    .select({ at: max(AgentConversation.lastMessageAt) })
    .from(AgentConversation)
    .get();
  const [newest] = readable;
  return versioned({
    items: readable.map(({ id, text }) => ({ conversationId: id, text })),
    lastWritten: newest && newest.updatedTime >= (latestTask?.at ?? '') ? newest.id : undefined,
  });
}

/** Keeps what is written for a conversation. The empty id stands for the new one. Blanks alone are forgotten. */
export function saveDraft(conversationId: string, text: string): void {
  withAgentTransaction((tx) => {
    const isKept =
      text.trim() !== '' && (conversationId === '' || findRow(tx, AgentConversation, conversationId));
    if (isKept) saveRow(tx, AgentDraft, { id: conversationId, text });
    else tx.delete(AgentDraft).where(eq(AgentDraft.id, conversationId)).run();
  });
}
