import { promiseTimeout, useMutationObserver } from '@vueuse/core';
import { nextTick, type Ref, ref, watch } from 'vue';
import { answerOf } from '../calls';
import { isAwaited } from '../focus/awaited';
import { findConsolePlace } from './use_console_place';

/**
 * Parts of the page that must not lie behind a console, because the person has to answer them or has asked
 * for them. The last two are what a button has opened beside itself, and the agent's panel where it covers
 * the screen. Messages that come and go by themselves may be covered.
 */
const IMPORTANT =
  '[role=dialog], [role=menu], [role=listbox], button[aria-expanded=true] + *, #kv-side ~ aside';

/**
 * Milliseconds to wait for a console's picture. A console that is busy or asks something gives none, and
 * whatever needs its place can't wait.
 */
const PICTURE_MS = 250;

interface ConsolePicture {
  address: string;
  /** The console's place in the window. */
  place: DOMRect | undefined;
}

/**
 * Keeps the given console on screen, or none. A console lies over everything that the page draws. So while a
 * menu or dialog needs its place, the console is hidden and a picture of it is shown instead.
 */
export function useConsoleOnScreen(shownKey: Readonly<Ref<string>>) {
  const picture = ref<ConsolePicture>();
  let isCovered = false;

  watch(
    shownKey,
    (key, before) => {
      isCovered = false;
      picture.value = undefined;
      if (key) {
        void answerOf(window.panelWindow.show(key));
        if (isAwaited()) void window.panelWindow.focus(key);
        void update();
      } else if (before) void window.panelWindow.hide(before);
    },
    // Runs at once, since the component may be gone before the page is drawn again.
    { immediate: true, flush: 'sync' },
  );

  async function update(): Promise<void> {
    const key = shownKey.value;
    const wanted = key !== '' && isPlaceNeeded();
    if (wanted === isCovered) return;
    isCovered = wanted;
    if (!wanted) {
      await window.panelWindow.show(key);
      if (!isCovered) picture.value = undefined;
      return;
    }
    await Promise.race([draw(key), promiseTimeout(PICTURE_MS)]);
    // The picture is drawn before the console is hidden, so that nothing flickers.
    await nextTick();
    await new Promise(requestAnimationFrame);
    if (isCovered) await window.panelWindow.hide(key);
  }

  async function draw(key: string): Promise<void> {
    const taken = await window.panelWindow.picture(key);
    if (taken.ok && isCovered && key === shownKey.value)
      picture.value = { address: taken.data, place: findConsolePlace() };
  }

  const changes = {
    childList: true,
    subtree: true,
    attributeFilter: ['style', 'class', 'hidden', 'aria-hidden'],
  };
  useMutationObserver(document.body, () => void (shownKey.value && update()), changes);
  return picture;
}

function isPlaceNeeded(): boolean {
  const place = findConsolePlace();
  return [...document.querySelectorAll(IMPORTANT)].some((element) => {
    const { left, right, top, bottom } = element.getBoundingClientRect();
    const isThere =
      place && left < place.right && right > place.left && top < place.bottom && bottom > place.top;
    return isThere && element.checkVisibility({ visibilityProperty: true });
  });
}
