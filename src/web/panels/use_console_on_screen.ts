import { promiseTimeout, useMutationObserver } from '@vueuse/core';
import { nextTick, type Ref, ref, watch } from 'vue';
import { answerOf } from '../calls';
import { isAwaited } from '../focus/awaited';
import { findConsolePlace } from './use_console_place';

/**
 * What a person has to answer, or has asked for: the last two are what a button has opened beside itself, and the
 * agent, where it has no room beside the screen. Notes that come and go by themselves are not worth it.
 */
const IMPORTANT =
  '[role=dialog], [role=menu], [role=listbox], button[aria-expanded=true] + *, #kv-side ~ aside';

/** A console that is busy, or asks something itself, gives no picture; what needs its place can't wait for that. */
const PICTURE_MS = 250;

interface ConsolePicture {
  address: string;
  /** Where the console was, in the window. */
  place: DOMRect | undefined;
}

/**
 * Keeps the given console on screen, or none. It lies over whatever the page draws: while a menu or a dialog needs
 * the place, it is out of the way, and its picture stands there instead.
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
    // The component that asks for it may be gone before the next drawing.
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
    // Drawn first, so that nothing flashes.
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
