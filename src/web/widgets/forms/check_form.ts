import type { FormInstance } from 'element-plus';
import { nextTick } from 'vue';

/**
 * Checks a form. If something is wrong, this gives false, shows messages under the fields, and focuses the
 * first wrong field.
 */
export async function checkForm(form: FormInstance | null | undefined): Promise<boolean> {
  if (!form) return false;
  if (await form.validate().catch(() => false)) return true;
  // Now a folded part with a wrong field is open, and the wrong fields are marked.
  await nextTick();
  const element: HTMLElement = form.$el;
  const wrong = element.querySelector('.el-form-item.is-error');
  wrong?.scrollIntoView({ block: 'nearest' });
  wrong?.querySelector<HTMLElement>('input:enabled, textarea:enabled')?.focus({ preventScroll: true });
  return false;
}
