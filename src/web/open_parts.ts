import { shallowRef } from 'vue';
import { mayEndProgram, mayEndWork } from './ending_work';
import { expectChange } from './focus/awaited';
import { giveFocusBack } from './focus/places';
import { t } from './locales';
import type { TextPath } from './locales/paths';
import { showErrorToast } from './widgets/toasts';

/** The `resourceKey` for parts on this machine instead of a server. */
export const THIS_MACHINE = 'local';

/**
 * Something open on the page that has a session or unsaved work. Each is registered once by its owner.
 * Closing a tab, a server, this machine or the window closes all parts in it through this module.
 */
export interface OpenPart {
  /** The key of the part's server, or `THIS_MACHINE`. */
  readonly resourceKey: string;
  /** The id of the tab in which the part is now. */
  readonly tabId: string;
  /** Set for a part that can be closed without its tab. */
  readonly paneId?: string;
  /** The part's name in questions. */
  readonly name?: string;

  /**
   * Whether there is unsaved work, which includes work that is being saved. A part without this function
   * never keeps the window open.
   */
  hasUnsaved?(): boolean;
  /**
   * Asks the person about unsaved work, which stays as it is until `finishClose`. False if the part has to
   * stay open.
   */
  prepareClose?(): Promise<boolean>;
  /**
   * With true, closes the part after `prepareClose`. It is always called with false at the end, to release
   * parts that stay open.
   */
  finishClose?(committed: boolean): Promise<boolean>;

  /** The id of the part's session for files on a server; empty while there is none. */
  getTermId?(): string;
  /** Work that is under way and would end with the part, as texts for a question. */
  findWork?(): string[] | Promise<string[]>;
  /** Ends the part's session. True once it has ended. */
  disconnect?(): Promise<boolean>;
}

/** What to close. Without tabs or a pane, that is everything on the server or this machine. */
export interface ClosingScope {
  resourceKey: string;
  tabIds?: string[] | undefined;
  paneId?: string | undefined;
}

interface ClosingManner {
  /** Ends only the sessions for files, which reconnect at once. Unsaved texts stay open. */
  keepsTexts?: boolean;
  /** Leaves the sessions, which end by themselves later. */
  keepsSessions?: boolean;
  /** The messages for what can go wrong. */
  errors: {
    failed: TextPath;
    /** A session could not be ended. Missing if the part shows that itself. */
    stuck?: TextPath;
    /** A part could not be released after `prepareClose`. */
    held: TextPath;
  };
}

const openParts = new Set<OpenPart>();
/**
 * The parts that are being closed. This set is replaced at each change, since a reactive one would keep every
 * part that it was ever asked about in memory.
 */
const closing = shallowRef<ReadonlySet<OpenPart>>(new Set());

/** Registers a part. Gives the function that removes it. */
export function registerOpenPart(part: OpenPart): () => void {
  openParts.add(part);
  return () => openParts.delete(part);
}

export function isPartClosing(part: OpenPart): boolean {
  return closing.value.has(part);
}

/**
 * Whether something in the tab is being closed. With a distant server this takes some seconds, while running
 * work is found and ended.
 */
export const isTabClosing = (tabId: string): boolean =>
  [...closing.value].some((part) => part.tabId === tabId);

/**
 * Whether something on the server, or on this machine, is being closed. Nothing else there can be closed
 * meanwhile.
 */
export function isServerClosing(resourceKey: string): boolean {
  return [...closing.value].some((part) => part.resourceKey === resourceKey);
}

/**
 * Asks before the program ends if work is under way. `beforeQuestion` then brings the window to the front.
 * With `isUnseen`, the program has sessions that aren't registered here yet.
 */
export function mayQuit(beforeQuestion: () => unknown, isUnseen: boolean): Promise<boolean> {
  // Transfers over SSH may have sessions that no tab shows any more. `mayEndProgram` finds them by itself.
  const parts = workOf(findParts((part) => !part.getTermId));
  return mayEndProgram(isUnseen ? [...parts, () => [t('extra.ending.uncertain')]] : parts, beforeQuestion);
}

const workOf = (parts: OpenPart[]) => parts.map((part) => () => part.findWork?.() ?? []);

/** Whether something in the tab has unsaved work, so that closing it would need a question. */
export function hasUnsavedWork(tabId: string): boolean {
  return [...openParts].some((part) => part.tabId === tabId && part.hasUnsaved?.());
}

/** Whether a session for files is being closed, by the id that transfers have for it. */
export function isSessionClosing(termId: string): boolean {
  const isIt = (part: OpenPart) => part.getTermId?.() === termId && isServerClosing(part.resourceKey);
  return termId !== '' && [...openParts].some(isIt);
}

/** Closes everything in a scope. True when all of it has closed, and can be removed from the page. */
export async function closeParts(
  { resourceKey, tabIds, paneId }: ClosingScope,
  manner: ClosingManner,
): Promise<boolean> {
  if (isServerClosing(resourceKey)) return false;
  const isMeant = (part: OpenPart) =>
    part.resourceKey === resourceKey &&
    (!tabIds || tabIds.includes(part.tabId)) &&
    (!paneId || part.paneId === paneId) &&
    (!manner.keepsTexts || part.getTermId !== undefined);
  return closeAll(isMeant, manner);
}

/** Whether the window waits for the person's decision about unsaved work. */
let leaving = false;

/**
 * Handles `beforeunload`, which comes before the window closes, the program ends or the page reloads. While
 * there is unsaved work, this keeps the page open.
 */
export function guardUnload(event: Event): void {
  if (!leaving && ![...openParts].some((part) => part.hasUnsaved?.())) return;
  event.preventDefault();
  if (leaving) return;
  leaving = true;
  // The main process learns only in the page's next turn that the window stays open.
  setTimeout(closeWindow);
}

async function closeWindow(): Promise<void> {
  const error = 'sftpFiles.closeError';
  const closed = await closeAll((part) => part.hasUnsaved !== undefined, {
    keepsSessions: true,
    errors: { failed: error, held: error },
  });
  leaving = false;
  const result = await (closed ? window.app.resumeUnload() : window.app.cancelClose());
  if (result?.ok === false) showErrorToast(t(error));
}

type IsMeant = (part: OpenPart) => boolean;

/**
 * Asks about each part, then ends the sessions, then closes the texts. The first "no" leaves everything that
 * is still open as it is.
 */
async function closeAll(isMeant: IsMeant, manner: ClosingManner): Promise<boolean> {
  const { keepsTexts, keepsSessions, errors } = manner;
  const parts = findParts(isMeant);
  if (parts.some(({ resourceKey }) => isServerClosing(resourceKey))) return false;
  closing.value = new Set([...closing.value, ...parts]);
  const prepared: OpenPart[] = [];
  const beginChange = expectChange();
  let closed = false;
  try {
    closed =
      (keepsTexts || (await prepareAll(parts, isMeant, prepared))) &&
      (keepsSessions || ((await mayEndWork(workOf(parts))) && (await disconnectAll(parts, errors.stuck)))) &&
      (await commitAll(prepared));
  } catch (error) {
    console.error(error);
    showErrorToast(t(errors.failed));
  }
  const released = await Promise.allSettled(prepared.map((part) => part.finishClose?.(false) ?? true));
  if (!released.every((one) => one.status === 'fulfilled' && one.value)) {
    closed = false;
    showErrorToast(t(errors.held));
  }
  closing.value = new Set([...closing.value].filter((part) => !parts.includes(part)));
  beginChange();
  // A button that was disabled meanwhile has lost the focus.
  void giveFocusBack();
  return closed;
}

const findParts = (isMeant: IsMeant) => [...openParts].filter(isMeant);

/** Prepares the parts one after the other, since each may ask a question. */
async function prepareAll(parts: OpenPart[], isMeant: IsMeant, prepared: OpenPart[]): Promise<boolean> {
  for (const part of parts) {
    if (part.prepareClose && !(await part.prepareClose())) return false;
    prepared.push(part);
    // The person wasn't asked about parts that were opened meanwhile, so nothing is closed.
    const now = findParts(isMeant);
    if (now.length !== parts.length || now.some((one, at) => one !== parts[at])) return false;
  }
  return true;
}

async function disconnectAll(parts: OpenPart[], stuck: TextPath | undefined): Promise<boolean> {
  const ended = await Promise.allSettled(parts.map((part) => part.disconnect?.() ?? true));
  const failure = ended.find((one) => one.status === 'rejected');
  if (failure) throw failure.reason;
  const haveAll = ended.every((one) => one.status === 'fulfilled' && one.value);
  if (!haveAll && stuck) showErrorToast(t(stuck));
  return haveAll;
}

async function commitAll(prepared: OpenPart[]): Promise<boolean> {
  for (const part of prepared) if (part.finishClose && !(await part.finishClose(true))) return false;
  return true;
}
