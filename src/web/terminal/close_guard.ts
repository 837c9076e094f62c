import { shallowReactive } from 'vue';
import { t } from '../locales';
import { confirmDialog } from '../widgets/confirm_dialog';
import { showErrorToast } from '../widgets/toasts';
import { transferQuestion } from './transfer_question';

interface GuardedPart {
  /** The key of the open server. */
  resourceKey: string;
  tabId: string;
}

/** A view of a server's files. Its transfers end with its session. */
export interface FileSession extends GuardedPart {
  /** Empty while it is not connected. */
  getTermId(): string;
  /** True once the session has ended. */
  disconnect(): Promise<boolean>;
}

/** Something with unsaved work in it. */
export interface UnsavedWork extends GuardedPart {
  /** Asks the person what is to become of it; false when it must stay open. */
  prepareClose(): Promise<boolean>;
  /** Closes what was prepared, or only ends the preparation. */
  finishClose(committed: boolean): Promise<boolean>;
}

const fileSessions = new Set<FileSession>();
const unsavedWork = new Set<UnsavedWork>();
/** The servers of which something is being closed. */
const closing = shallowReactive(new Set<string>());

function register<Part>(parts: Set<Part>, part: Part): () => void {
  parts.add(part);
  return () => parts.delete(part);
}

/** Both give the way to leave again. */
export const registerFileSession = (session: FileSession) => register(fileSessions, session);
export const registerUnsavedWork = (work: UnsavedWork) => register(unsavedWork, work);

export function isServerClosing(resourceKey: string): boolean {
  return closing.has(resourceKey);
}

export function isSessionClosing(termId: string): boolean {
  return [...fileSessions].some(
    (session) => session.getTermId() === termId && isServerClosing(session.resourceKey),
  );
}

/**
 * Asked before a server, or some tabs of it, go away: saves unsaved work, asks about transfers that would
 * be cut off, and ends the file sessions. False when everything has to stay. A file session that only
 * reconnects leaves unsaved work alone.
 */
export async function TransferCloseGuard(
  resourceKey: string,
  tabIds?: string[],
  mode: 'close' | 'reconnect' = 'close',
): Promise<boolean> {
  if (closing.has(resourceKey)) return false;
  const isMeant = (part: GuardedPart) =>
    part.resourceKey === resourceKey && (!tabIds || tabIds.includes(part.tabId));
  const sessions = [...fileSessions].filter(isMeant);
  const works = mode === 'close' ? [...unsavedWork].filter(isMeant) : [];
  if (sessions.length === 0 && works.length === 0) return true;

  closing.add(resourceKey);
  const focused = document.activeElement;
  const prepared: UnsavedWork[] = [];
  try {
    return (
      (await prepareAll(works, prepared)) &&
      (await mayCutOff(resourceKey, sessions)) &&
      (await disconnectAll(sessions)) &&
      (await commitAll(prepared))
    );
  } catch {
    showErrorToast(t('sftpTransfer.closeConnectionError'));
    return false;
  } finally {
    await releaseAll(prepared);
    closing.delete(resourceKey);
    if (focused instanceof HTMLElement && focused.isConnected) focused.focus();
  }
}

/** One after the other, since each may ask something. */
async function prepareAll(works: UnsavedWork[], prepared: UnsavedWork[]): Promise<boolean> {
  for (const work of works) {
    if (!(await work.prepareClose())) return false;
    prepared.push(work);
  }
  return true;
}

async function mayCutOff(resourceKey: string, sessions: FileSession[]): Promise<boolean> {
  const termIds = sessions.map((session) => session.getTermId()).filter((id) => id !== '');
  const txt = termIds.length > 0 && (await transferQuestion(resourceKey, termIds));
  if (!txt) return true;
  const question = {
    title: t('sftpTransfer.closeConnectionTitle'),
    txt,
    okText: t('sftpTransfer.closeConnectionConfirm'),
    keyboard: true,
  };
  return confirmDialog(question).catch((refusal) => {
    if (refusal === false) return false;
    throw refusal;
  });
}

async function disconnectAll(sessions: FileSession[]): Promise<boolean> {
  const ended = await Promise.allSettled(sessions.map((session) => session.disconnect()));
  if (!ended.every((one) => one.status === 'fulfilled' && one.value))
    throw new Error('A file session has not ended.');
  return true;
}

async function commitAll(prepared: UnsavedWork[]): Promise<boolean> {
  for (const work of prepared) if (!(await work.finishClose(true))) return false;
  return true;
}

/** Work that was closed has nothing left to release. */
async function releaseAll(prepared: UnsavedWork[]): Promise<void> {
  const released = await Promise.allSettled(prepared.map((work) => work.finishClose(false)));
  if (!released.every((one) => one.status === 'fulfilled' && one.value)) {
    showErrorToast(t('sftpFiles.closeError'));
  }
}
