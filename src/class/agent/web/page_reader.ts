import { once } from 'node:events';
import { startThread } from '../../../common/thread';
import type { PublicPage } from './public_page';

export interface PageWork {
  page: PublicPage;
  /** Whether it is a page of search results. */
  isSearch: boolean;
}

export interface PageContent {
  /** Empty when the page has no title. */
  title: string;
  text: string;
}

export interface SearchHit {
  title: string;
  /** The address as it stands in the page. */
  link: string;
  snippet: string;
}

export const readPageContent = (page: PublicPage, signal: AbortSignal) =>
  read<PageContent>({ page, isSearch: false }, signal);

export const readSearchHits = (page: PublicPage, signal: AbortSignal) =>
  read<SearchHit[]>({ page, isSearch: true }, signal);

/** Reads the page in a thread, since a page of one megabyte takes a second. A stop ends the thread, too. */
async function read<Result>(work: PageWork, signal: AbortSignal): Promise<Result> {
  const thread = startThread('page_thread', work);
  try {
    const [result] = await once(thread, 'message', { signal });
    return result;
  } finally {
    void thread.terminate();
  }
}
