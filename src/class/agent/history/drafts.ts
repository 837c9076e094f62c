import { desc, eq } from 'drizzle-orm';
import { AgentConversation } from '../../../entity/agent_conversation';
import { AgentDraft } from '../../../entity/agent_draft';
import { findRow, saveRow } from '../../database/rows';
import { agentDatabase, withAgentTransaction } from '../records/database';
import { versioned } from '../records/page_records';

/** What is written for the agent and not sent yet. The text that was changed last comes first. */
export function listDrafts() {
  const drafts = agentDatabase().select().from(AgentDraft).orderBy(desc(AgentDraft.updatedTime)).all();
  // A text is empty if it was encrypted under a lock whose password was forgotten.
  const readable = drafts.filter(({ text }) => text !== '');
  return versioned({ items: readable.map(({ id, text }) => ({ conversationId: id, text })) });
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
