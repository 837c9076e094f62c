import type { FormInstance } from 'element-plus';
import { nextTick } from 'vue';

/** False leaves its messages under the fields on screen, and the keys in the first of them that is wrong. */
export async function checkForm(form: FormInstance | null | undefined): Promise<boolean> {
  if (!form) return false;
  if (await form.validate().catch(() => false)) return true;
  // A part that was folded shows now, and each wrong field is marked.
  await nextTick();
  const element: HTMLElement = form.$el;
  const wrong = element.querySelector('.el-form-item.is-error');
  wrong?.scrollIntoView({ block: 'nearest' });
  wrong?.querySelector<HTMLElement>('input:enabled, textarea:enabled')?.focus({ preventScroll: true });
  return false;
}
