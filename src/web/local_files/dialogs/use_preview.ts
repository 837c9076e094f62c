/*
 * Loads the preview of one local file and hands its state to a component. `load` first ends the
 * preview before it, asks the main process for the content, and then either explains why nothing
 * can be shown or decodes the picture before giving out its address. `look` holds the current
 * request, and its abort controller tells a `load` that resumes after an `await` that it has been
 * replaced. `end` resets all of this and also runs on unmounting.
 */
import { onUnmounted, reactive, ref, shallowRef } from 'vue';
import type { LocalFilePreviewContent } from '../../../types/local_file_editing';
import type { ServiceResult } from '../../../types/service_result';
import { t } from '../../locales';
import { codeText } from '../../locales/code_text';
import { formatByteSize } from '../../widgets/format_byte_size';
import { showErrorToast } from '../../widgets/toasts';

/**
 * The anchors and the strict UUID form (version 4, lowercase) keep web addresses, and anything
 * with a further path or query, from reaching `picture.src`.
 */
const PICTURE_ADDRESS =
  /^kv-local-preview:\/\/resource\/[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;
/** Milliseconds that a picture may take to be drawn. */
const DRAW_WITHIN = 15_000;

const say = (code: unknown) => codeText('localWorkspace.files.errors', String(code));

/** Says why the program can't show a file. */
function explain(content: Exclude<LocalFilePreviewContent, { kind: 'image' }>): string {
  if (content.kind === 'invalid') return t('localWorkspace.files.preview.invalid');
  if (content.kind === 'too-large')
    return content.reason === 'pixels'
      ? t('localWorkspace.files.preview.pixelLimit', { limit: String(content.limit) })
      : t('localWorkspace.files.preview.byteLimit', { limit: formatByteSize(content.limit) });
  return content.kind === 'unsupported' && content.reason === 'encoding'
    ? t('localWorkspace.files.preview.encodingUnsupported')
    : t('localWorkspace.files.preview.unsupported');
}

/**
 * Decodes the picture off screen, so that `load` shows an address only after it has worked once.
 * Rejects when decoding fails or when the signal aborts first.
 */
async function draw(address: string, signal: AbortSignal): Promise<void> {
  if (!PICTURE_ADDRESS.test(address)) throw new Error('The picture has no address.');
  const picture = new Image();
  // `decode()` takes no signal. This promise never resolves and only brings the abort into the
  // race.
  const ended = new Promise<never>((_, fail) => {
    const end = () => fail(signal.reason);
    signal.addEventListener('abort', end, { once: true });
  });
  picture.src = address;
  try {
    await Promise.race([picture.decode(), ended]);
  } finally {
    // Losing the race doesn't stop the image from loading, so its address is taken away.
    if (signal.aborted) picture.src = '';
  }
}

/** The preview of one file. The main process keeps a picture open for as long as it is shown. */
export function usePreview() {
  const state = reactive({ isLoading: false, error: '', explanation: '' });
  /** The address of the picture on screen. */
  const picture = ref('');
  const look = shallowRef<{ requestId: string; resourceId?: string; ended: AbortController }>();

  async function release(call: Promise<ServiceResult<unknown>>): Promise<void> {
    const answer = await call;
    // After unmounting, a failed cleanup is no longer reported.
    if (!answer.ok && !isGone) showErrorToast(t('localWorkspace.files.preview.cleanupFailed'));
  }

  function end(): void {
    const { value: last } = look;
    look.value = undefined;
    Object.assign(state, { isLoading: false, error: '', explanation: '' });
    picture.value = '';
    if (!last) return;
    last.ended.abort();
    if (last.resourceId) void release(window.localFile.releasePreview(last.resourceId));
    void release(window.localFile.cancelPreview(last.requestId));
  }

  async function load(path: string): Promise<void> {
    end();
    const requestId = crypto.randomUUID();
    const ended = new AbortController();
    look.value = { requestId, ended };
    state.isLoading = true;
    const answer = await window.localFile.preview({ path, requestId });
    // The preview was closed, which has cancelled the request and closed everything that it had opened.
    if (ended.signal.aborted) return;
    if (!answer.ok || answer.data.kind !== 'image') {
      state.isLoading = false;
      if (answer.ok && answer.data.kind !== 'image') state.explanation = explain(answer.data);
      else if (!answer.ok)
        state.error = answer.code ? say(answer.code) : t('localWorkspace.files.preview.media');
      return;
    }
    const { resourceId, resourceUrl } = answer.data;
    // Stored before drawing starts, so that an `end` during the drawing can release the picture by
    // its id.
    look.value = { requestId, resourceId, ended };
    try {
      await draw(resourceUrl, AbortSignal.any([ended.signal, AbortSignal.timeout(DRAW_WITHIN)]));
      if (ended.signal.aborted) return;
      state.isLoading = false;
      picture.value = resourceUrl;
    } catch {
      // An abort by `end` stays silent, as a newer `load` may own the state by now. A timeout
      // leaves `ended` untouched and goes on to the error.
      if (ended.signal.aborted) return;
      // Must come before the error is set, because `end` empties `state.error`. It also releases
      // the picture that couldn't be drawn.
      end();
      state.error = t('localWorkspace.files.preview.media');
    }
  }

  let isGone = false;
  onUnmounted(() => {
    isGone = true;
    end();
  });
  return { state, picture, load, end, say };
}
