import { onScopeDispose, type Ref, ref, shallowRef, watch } from 'vue';
import { useConfigStore } from '../stores/config';

/** A section's page that may have to be asked before it is left. */
export interface LeavablePage {
  canLeave?(): Promise<boolean>;
}

/**
 * The section that the settings dialog shows. It follows `settingPath`, unless the present page refuses to be
 * left. The path then goes back to that page. Only one page is asked at a time.
 */
export function useSection<Section extends { value: string }>(
  sections: readonly Section[],
  page: Readonly<Ref<LeavablePage | null>>,
) {
  const config = useConfigStore();
  const current = shallowRef(sections[0]);
  const asking = ref(false);
  let gone = false;
  onScopeDispose(() => {
    gone = true;
  });

  /** Runs `step` if the page may be left. */
  async function leave(step: () => void): Promise<void> {
    if (asking.value) return;
    asking.value = true;
    try {
      const mayLeave = (await page.value?.canLeave?.()) ?? true;
      if (mayLeave && !gone) step();
    } finally {
      asking.value = false;
    }
  }

  async function follow(): Promise<void> {
    const target = sections.find(({ value }) => value === config.settingPath) ?? sections[0];
    if (target !== current.value) {
      await leave(() => {
        current.value = target;
      });
    }
    if (!gone && current.value) config.settingPath = current.value.value;
  }

  watch(() => config.settingPath, follow, { immediate: true });

  return { current, asking, leave };
}
