/*
 * Opens files for a page's previews and keeps a picture's file open for as long as the page may
 * load it. preview() runs as a task of #work: it opens the file, reads the content and checks that
 * the file is unchanged. Anything but a picture is answered and its file closed, while a picture
 * goes into #pictures together with the open file. authorize() and respond() later find it there
 * by its address. Closing a picture runs the callback from #serve, which removes it from #pictures
 * and closes the file.
 */
import { basename } from 'node:path';
import { lazy } from '../../../common/lazy';
import { onQuit } from '../../../common/quit';
import { requireUuid } from '../../../local/checks';
import { LocalError } from '../../../local/local_error';
import type { LocalFilePreviewContent, LocalFilePreviewResult } from '../../../types/local_file_editing';
import type { LocalIpcContext } from '../../../types/local_ipc_context';
import { callerSignal, onLocalIpcInvalidated } from '../../page_document/caller';
import { CancelableRequests } from '../cancelable_requests';
import { type FileTask, FileWork } from '../file_work';
import { OpenFile } from '../open_file';
import { parseOpenRequest } from '../open_request';
import { Places } from '../places';
import { answerPicture } from './picture_answer';
import { type PreviewContent, readPreview } from './preview_content';
import { ServedPicture } from './served_picture';

const LIMIT_MS = 5000;
const TOTAL = 16;
/** The limit for one page document on each disk, though it shows only one preview at a time. */
const EACH = 4;

const ADDRESS = 'kv-local-preview://resource/';
/** The resource types under which a page loads a picture. Pages, scripts and frames are refused. */
const RESOURCE_TYPES = ['image', 'xhr', 'other'];

/**
 * Gives the page previews of files. A text is part of the answer; a picture gets an address that only this
 * page may load, until it releases it.
 */
export class LocalFilePreviews {
  readonly #work = new FileWork(LIMIT_MS);
  readonly #requests = new CancelableRequests('LOCAL_REQUEST_INVALID');
  /**
   * A place in #running is held for one task, a place in #files until the file is closed. A page
   * with four pictures open on one disk has no place in #files there for a fifth preview, though
   * #running is free.
   */
  readonly #running = new Places(TOTAL, EACH);
  readonly #files = new Places(TOTAL, EACH);
  readonly #pictures = new Map<string, ServedPicture>();
  /** The closing of files that hasn't finished yet. */
  readonly #closing = new Set<Promise<void>>();

  async preview(owner: LocalIpcContext, value: unknown): Promise<LocalFilePreviewResult> {
    const { path, requestId } = parseOpenRequest(value);
    if (this.#picturesOf(owner).some((picture) => picture.requestId === requestId))
      throw new LocalError('LOCAL_REQUEST_INVALID');
    // The id can be used again once nothing is running for the request.
    const request = this.#requests.open(owner, requestId);
    const work = async ({ signal }: FileTask): Promise<LocalFilePreviewResult> => {
      using _running = this.#running.take(owner, path);
      // Not bound with using, because the place must outlive this task when a picture keeps the
      // file. A failed open gives it back at once.
      const place = this.#files.take(owner, path);
      const file = await OpenFile.open(path, signal).catch((error) => {
        place[Symbol.dispose]();
        throw error;
      });
      const close = () => this.#close(file, place);
      let picture: ServedPicture | null = null;
      try {
        const name = basename(path);
        const content = await readPreview(file, name, signal);
        await file.requireUnchanged();
        // Nothing is awaited between here and the entry in #pictures, so a cancel either stops the
        // task at this line or finds the picture and closes it.
        signal.throwIfAborted();
        if (content.kind === 'image') picture = this.#serve(owner, requestId, file, content, close);
        const { size, mtimeMs } = file.info;
        const facts = { requestId, path, name, size: Number(size), modifiedAt: Number(mtimeMs) };
        return { ...facts, ...addressed(content, picture) };
      } finally {
        // A served picture owns the file from now on and closes it later. In all other cases,
        // errors included, it is closed here.
        if (!picture) await close();
      }
    };
    return this.#work.run(request.signal, work, () => request[Symbol.dispose]());
  }

  /** Cancels a request. If its picture has been handed out already, that is closed. */
  cancel(owner: LocalIpcContext, value: unknown): void {
    callerSignal(owner);
    const requestId = requireUuid(value);
    this.#requests.cancel(owner, requestId);
    for (const picture of this.#picturesOf(owner)) if (picture.requestId === requestId) picture.close();
  }

  release(owner: LocalIpcContext, value: unknown): void {
    callerSignal(owner);
    const picture = this.#pictures.get(requireUuid(value));
    if (picture && !isOf(picture, owner)) throw new LocalError('LOCAL_CALLER_FORBIDDEN');
    picture?.close();
  }

  /** Whether this page may load this address. */
  authorize(url: string, contentsId: number | null, resourceType: string): boolean {
    // Only the web contents are compared here. A picture from an earlier document in the same
    // contents is refused by isOpen, which turns false when its document goes.
    const picture = this.#find(url);
    const isOwn = picture?.isOpen === true && picture.owner.webContentsId === contentsId;
    return isOwn && RESOURCE_TYPES.includes(resourceType);
  }

  respond(request: Request, pageOrigin: string): Promise<Response> {
    return answerPicture(request, pageOrigin, async (url) => {
      const picture = this.#find(url);
      if (!picture) throw new LocalError('LOCAL_PREVIEW_EXPIRED');
      if (request.method !== 'OPTIONS') await this.#check(picture);
      return picture;
    });
  }

  cleanupOwner(owner: LocalIpcContext): void {
    for (const picture of this.#picturesOf(owner)) picture.close();
  }

  async shutdown(): Promise<void> {
    // Not awaited yet, so the pictures are closed meanwhile. #closing is read only after the works
    // have ended, because a task that ends may still add a file to it.
    const works = this.#work.shutdown();
    for (const picture of this.#pictures.values()) picture.close();
    await works;
    await Promise.all(this.#closing);
  }

  #serve(
    owner: LocalIpcContext,
    requestId: string,
    file: OpenFile,
    { mimeType }: { mimeType: ServedPicture['mimeType'] },
    close: () => Promise<void>,
  ): ServedPicture {
    // The callback may name picture, as it runs on close() and not in the constructor. Nobody
    // awaits close() here; #closing keeps hold of it for shutdown().
    const picture = new ServedPicture(owner, requestId, file, mimeType, () => {
      this.#pictures.delete(picture.id);
      void close();
    });
    this.#pictures.set(picture.id, picture);
    return picture;
  }

  /** Closes the picture if its file has changed, so that nobody sees half of each. */
  async #check(picture: ServedPicture): Promise<void> {
    try {
      await this.#work.run(callerSignal(picture.owner), async () => {
        using _running = this.#running.take(picture.owner, picture.file.path);
        await picture.file.requireUnchanged();
      });
      picture.requireOpen();
    } catch (error) {
      // Other errors, such as a full #running, leave the picture open, so a later request can
      // still succeed.
      if (error instanceof LocalError && error.code === 'LOCAL_FILE_CHANGED') picture.close();
      throw error;
    }
  }

  #find(url: string): ServedPicture | undefined {
    return url.startsWith(ADDRESS) ? this.#pictures.get(url.slice(ADDRESS.length)) : undefined;
  }

  /**
   * Gives a new array, because closing a picture deletes it from #pictures while the callers go
   * through the list.
   */
  #picturesOf(owner: LocalIpcContext): ServedPicture[] {
    return [...this.#pictures.values()].filter((picture) => isOf(picture, owner));
  }

  #close(file: OpenFile, place: Disposable): Promise<void> {
    // The place is given back only once closing has ended, well or badly, so a file that hangs
    // while closing goes on counting. A failure is logged and doesn't reach the caller.
    const closing = file
      .close()
      .catch(() => console.error('本机预览文件句柄未能关闭。'))
      .finally(() => {
        place[Symbol.dispose]();
        this.#closing.delete(closing);
      });
    this.#closing.add(closing);
    return closing;
  }
}

const isOf = (picture: ServedPicture, { rendererGenerationId }: LocalIpcContext) =>
  picture.owner.rendererGenerationId === rendererGenerationId;

function addressed(content: PreviewContent, picture: ServedPicture | null): LocalFilePreviewContent {
  if (content.kind !== 'image') return content;
  const resourceId = picture?.id ?? '';
  return { ...content, resourceId, resourceUrl: ADDRESS + resourceId };
}

export const localFilePreviews = lazy(() => {
  const previews = new LocalFilePreviews();
  // The signal of a page that has gone stops the loading, but its files stay open until close()
  // runs, which this brings about.
  onLocalIpcInvalidated((ended) => previews.cleanupOwner(ended));
  onQuit('local previews', () => previews.shutdown());
  return previews;
});
