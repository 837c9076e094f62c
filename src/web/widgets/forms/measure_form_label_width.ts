import { nextTick } from 'vue';

/** The width of the widest form label on screen, so that a form's fields line up in every language. */
export async function measureFormLabelWidth(): Promise<string> {
  await nextTick();
  const widths = [...document.querySelectorAll('.el-form-item__label')].map(naturalWidth);
  return `${Math.ceil(Math.max(0, ...widths))}px`;
}

/** The width that a label needs, even if it has been given another one. */
function naturalWidth(label: Element): number {
  if (!(label instanceof HTMLElement)) return 0;
  const { width } = label.style;
  label.style.width = 'max-content';
  const natural = label.getBoundingClientRect().width;
  label.style.width = width;
  return natural;
}
