import { t } from '../../locales';

/** How long the button says that it has worked. */
const SAID_FOR_MS = 1600;
const timers = new WeakMap<Element, ReturnType<typeof setTimeout>>();

/**
 * Copies the code to which a button in a `MarkdownText` belongs. The button then says for a moment that it
 * has worked.
 */
export async function copyCode(button: HTMLElement): Promise<void> {
  const text = button.closest('.code-block')?.querySelector('code')?.textContent;
  const label = button.querySelector('.copy-label');
  if (!text || !label) return;
  try {
    await navigator.clipboard.writeText(text);
  } catch {
    // The person can still select the code and copy it by keyboard.
    button.focus();
    return;
  }
  const say = (isCopied: boolean) => {
    label.textContent = t(isCopied ? 'word.copied' : 'word.copy');
    button.classList.toggle('is-copied', isCopied);
  };
  say(true);
  clearTimeout(timers.get(button));
  timers.set(
    button,
    setTimeout(() => say(false), SAID_FOR_MS),
  );
}
