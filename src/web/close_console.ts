import { whenReady } from './focus/awaited';
import { t } from './locales';
import { closeParts, type OpenPart } from './open_parts';
import { askToConfirm } from './widgets/dialogs/confirm_dialog';
import { showErrorToast } from './widgets/toasts';

const resourceKeyOf = (key: string) => `console:${key}`;

const error = 'panel.console.closeError';

/** Closes a web console. The person is asked first if its pages have unsaved input. */
export function closeConsole(key: string): Promise<boolean> {
  return closeParts({ resourceKey: resourceKeyOf(key) }, { errors: { failed: error, held: error } });
}

/** The entry of a web console in `open_parts.ts`. `forget` removes its tab. */
export function consolePart(
  key: string,
  name: string,
  forget: () => void,
  findWork: () => string[],
): OpenPart {
  const { panelWindow } = window;
  return {
    resourceKey: resourceKeyOf(key),
    tabId: key,
    name,
    findWork,
    // Only the console's pages know, and asking them takes a moment.
    hasUnsaved: () => true,
    async prepareClose() {
      const unsaved = await whenReady(panelWindow.hasUnsaved(key));
      const question = { txt: t('panel.console.unsaved', { name }), okText: t('word.close'), danger: true };
      // A console that can't be asked is gone, or will report the problem when it is closed.
      return !unsaved.ok || !unsaved.data || askToConfirm(question);
    },
    async finishClose(committed) {
      if (!committed) return true;
      const closed = await whenReady(panelWindow.destroy(key));
      if (closed.ok) forget();
      else showErrorToast(closed.error);
      return closed.ok;
    },
  };
}
