import { shallowRef } from 'vue';
import { mayEndProgram, mayEndWork } from './ending_work';
import { expectChange } from './focus/awaited';
import { giveFocusBack } from './focus/places';
import { t } from './locales';
import type { TextPath } from './locales/paths';
import { showErrorToast } from './widgets/toasts';

/** Stands where a server's key would, for what is open of this machine. */
export const THIS_MACHINE = 'local';

/**
 * Something open on the page that holds a session or a person's work. Whoever answers for all of it registers
 * it once: closing its tab, its server or this machine, and the window, then all come by here.
 */
export interface OpenPart {
  /** The key of its server, or `THIS_MACHINE`. */
  readonly resourceKey: string;
  /** The tab that it stands in now. */
  readonly tabId: string;
  /** Of one that can be closed without its tab. */
  readonly paneId?: string;
  /** What a question calls it. */
  readonly name?: string;

  /** Also while it saves. A part without this never holds the window back. */
  hasUnsaved?(): boolean;
  /** Asks the person about unsaved work, which then stays as it is; false when it must stay open. */
  prepareClose?(): Promise<boolean>;
  /** Closes what was prepared; in the end, whatever happened, it is called with false and lets go of the rest. */
  finishClose?(committed: boolean): Promise<boolean>;

  /** Of its session for files on a server; empty while there is none. */
  getTermId?(): string;
  /** What is at work in it and would end with it, as a question names it. */
  findWork?(): string[] | Promise<string[]>;
  /** True once its session has ended. */
  disconnect?(): Promise<boolean>;
}

/** Without tabs or a pane it is all that is open of the server or of this machine. */
export interface ClosingScope {
  resourceKey: string;
  tabIds?: string[] | undefined;
  paneId?: string | undefined;
}

interface ClosingManner {
  /** Only the file sessions end, and come back at once: unsaved texts stay open. */
  keepsTexts?: boolean;
  /** The sessions end later and by themselves. */
  keepsSessions?: boolean;
  /** The texts that tell what went wrong. */
  errors: {
    failed: TextPath;
    /** A session has not ended; left out where its part shows that itself. */
    stuck?: TextPath;
    /** Prepared work could not be let go of. */
    held: TextPath;
  };
}

const openParts = new Set<OpenPart>();
/** Replaced at each change: a reactive set would remember every part that was ever asked for, and all it holds. */
const closing = shallowRef<ReadonlySet<OpenPart>>(new Set());

/** Gives the way to leave again. */
export function registerOpenPart(part: OpenPart): () => void {
  openParts.add(part);
  return () => openParts.delete(part);
}

export function isPartClosing(part: OpenPart): boolean {
  return closing.value.has(part);
}

/** What runs in it is being looked for and ended, which takes a far server some seconds. */
export const isTabClosing = (tabId: string): boolean =>
  [...closing.value].some((part) => part.tabId === tabId);

/** Something of the server, or of this machine, is being closed; nothing else of it can be meanwhile. */
export function isServerClosing(resourceKey: string): boolean {
  return [...closing.value].some((part) => part.resourceKey === resourceKey);
}

/**
 * Asks before the program ends, where something is at work; then `beforeQuestion` brings the page into view. `isUnseen`
 * says that the program has sessions which no part here stands for yet.
 */
export function mayQuit(beforeQuestion: () => unknown, isUnseen: boolean): Promise<boolean> {
  // Transfers over SSH have sessions that no tab shows any more, and are found without them.
  const parts = workOf(findParts((part) => !part.getTermId));
  return mayEndProgram(isUnseen ? [...parts, () => [t('extra.ending.uncertain')]] : parts, beforeQuestion);
}

const workOf = (parts: OpenPart[]) => parts.map((part) => () => part.findWork?.() ?? []);

/** Something in the tab would have to ask before it closes. */
export function hasUnsavedWork(tabId: string): boolean {
  return [...openParts].some((part) => part.tabId === tabId && part.hasUnsaved?.());
}

/** By its id, as transfers know a session. */
export function isSessionClosing(termId: string): boolean {
  const isIt = (part: OpenPart) => part.getTermId?.() === termId && isServerClosing(part.resourceKey);
  return termId !== '' && [...openParts].some(isIt);
}

/** True when all that is meant has closed and may go off the page. */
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

/** The window waits for the person's decision about unsaved work. */
let leaving = false;

/**
 * For `beforeunload`, which comes before the window closes, the program ends or the page reloads. Unsaved work
 * holds that back until all of it is closed.
 */
export function guardUnload(event: Event): void {
  if (!leaving && ![...openParts].some((part) => part.hasUnsaved?.())) return;
  event.preventDefault();
  if (leaving) return;
  leaving = true;
  // The program knows of the refusal only by the page's next turn.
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

/** Asks part after part, then ends the sessions, then closes the texts; the first no leaves the rest as it is. */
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
  // A button that was disabled meanwhile has lost it.
  void giveFocusBack();
  return closed;
}

const findParts = (isMeant: IsMeant) => [...openParts].filter(isMeant);

/** One after the other, since each may ask something. */
async function prepareAll(parts: OpenPart[], isMeant: IsMeant, prepared: OpenPart[]): Promise<boolean> {
  for (const part of parts) {
    if (part.prepareClose && !(await part.prepareClose())) return false;
    prepared.push(part);
    // Who has come meanwhile was not asked.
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
