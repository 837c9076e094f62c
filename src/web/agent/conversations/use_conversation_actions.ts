/*
 * Wraps the session's changes to conversations in questions and toasts, so that callers needn't
 * report anything themselves. Deleting, and archiving many at once, ask the person first;
 * restoring and archiving a single one start right away. The functions for many conversations also
 * return whether the change was tried, which is false when the person declines.
 */
import type { AgentConversationDTO } from '../../../types/agent_contract';
import { t } from '../../locales';
import { useAgentSession } from '../../stores/agent_session/agent_session';
import type { BulkCounts } from '../../stores/agent_session/conversations';
import { askToConfirm } from '../../widgets/dialogs/confirm_dialog';
import { showErrorToast, showSuccessToast } from '../../widgets/toasts';

/** Archives, restores and deletes conversations, and tells the person how that went. */
export function useConversationActions() {
  const session = useAgentSession();

  // Takes the session's own message if there is one; a missing or empty message gives way to
  // `otherwise`. The message must be read before the error is cleared.
  function reportFailure(otherwise: string): void {
    showErrorToast(session.state.error?.message || otherwise);
    // The toast has told the error, so it needn't show beside the conversation, too.
    session.state.error = undefined;
  }

  async function archive(conversation: AgentConversationDTO): Promise<void> {
    if (!session.canDelete(conversation)) showErrorToast(t('aiAgentPanel.archiveConversationBlocked'));
    else if (await session.updateConversation(conversation.id, { archived: 1 }))
      showSuccessToast(t('aiAgentPanel.archiveConversationSuccess'));
    else reportFailure(t('aiAgentPanel.archiveConversationFailed'));
  }

  async function restore({ id }: AgentConversationDTO): Promise<void> {
    if (await session.restoreConversation(id)) showSuccessToast(t('aiAgentPanel.restoreConversationSuccess'));
    else reportFailure(t('aiAgentPanel.restoreConversationFailed'));
  }

  /**
   * Asks before conversations are deleted. The question names the files whose earlier texts are deleted with
   * them, and so can't be restored any more.
   */
  async function askToDelete(
    ids: readonly string[],
    { title, txt }: { title: string; txt: string },
  ): Promise<boolean> {
    // Without this answer the question couldn't name the files that are lost for good, so a
    // failure counts as a no and nothing is deleted.
    const answer = await window.agent.restorableFiles([...ids]);
    if (!answer.ok) {
      showErrorToast(answer.error);
      return false;
    }
    const files = answer.data.items;
    // With no files this is `false`, and spreading that below adds nothing. Otherwise its `txt`
    // replaces the plain one, so it has to be spread after it.
    const lost = files.length > 0 && {
      txt: `${txt}\n${t('aiAgentPanel.deleteCopies')}`,
      txt1: files.join('\n'),
    };
    return askToConfirm({ title, txt, ...lost, okText: t('word.deletePermanently'), danger: true });
  }

  async function remove(conversation: AgentConversationDTO): Promise<void> {
    // Checked before the question, so that nobody confirms a deletion that is then refused.
    if (!session.canDelete(conversation)) {
      showErrorToast(t('aiAgentPanel.deleteConversationBlocked'));
      return;
    }
    const { id, title } = conversation;
    const question = {
      title: t('aiAgentPanel.deleteConversationTitle'),
      txt: t('aiAgentPanel.deleteConversationConfirm', { title }),
    };
    if (!(await askToDelete([id], question))) return;
    const deleted = await session.deleteConversation(id);
    if (!deleted) return reportFailure(t('aiAgentPanel.deleteConversationFailed'));
    showSuccessToast(t('aiAgentPanel.deleteConversationSuccess'));
  }

  async function archiveAll(ids: readonly string[]): Promise<boolean> {
    const txt = t('aiAgentPanel.bulkArchiveConfirm', { count: ids.length });
    const isWanted = await askToConfirm({
      title: t('aiAgentPanel.bulkArchiveTitle'),
      txt,
      okText: t('aiAgentPanel.archiveConversation'),
    });
    // A no ends here without a toast, and `bulkArchive` isn't called.
    return isWanted && reportCounts(await session.bulkArchive(ids));
  }

  const restoreAll = async (ids: readonly string[]) => reportCounts(await session.bulkRestore(ids));

  async function removeAll(ids: readonly string[]): Promise<boolean> {
    const isWanted = await askToDelete(ids, {
      title: t('aiAgentPanel.bulkDeleteTitle'),
      txt: t('aiAgentPanel.bulkDeleteConfirm', { count: ids.length }),
    });
    return isWanted && reportCounts(await session.bulkDelete(ids));
  }

  /** Tells the person how many conversations were changed; false when none was tried. */
  function reportCounts(counts: BulkCounts | undefined): boolean {
    if (!counts) return false;
    const { done, failed, skipped } = counts;
    const result = t('aiAgentPanel.bulkResult', { done, failed, skipped });
    // Skipped conversations come first because they need the extra hint: 5 done, 1 failed and 2
    // skipped give one error toast with all three numbers and the hint. Success shows only when
    // both other counts are 0.
    if (skipped > 0) showErrorToast(`${result} ${t('aiAgentPanel.bulkResultSkippedHint')}`);
    else if (failed > 0) showErrorToast(result);
    else showSuccessToast(t('aiAgentPanel.bulkDone', { count: done }));
    // Also true when every attempt failed, so it doesn't mean success.
    return true;
  }

  return { archive, restore, remove, archiveAll, restoreAll, removeAll };
}
