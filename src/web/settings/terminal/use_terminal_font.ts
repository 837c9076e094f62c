import { computed, nextTick, ref, watch } from 'vue';
import {
  MAX_FONT_SIZE,
  MIN_FONT_SIZE,
  parseTerminalFontFamily,
  type TerminalFont,
} from '../../../rules/terminal_theme';
import { useTerminalThemeStore } from '../../stores/terminal_theme';
import type { useThemeEdits } from './use_theme_edits';

/** The values of the font's controls. The size is undefined while its field is empty. */
interface FontDraft {
  family: string;
  size: number | undefined;
}

/** The font while the person edits it, when it may not be valid yet. */
export function useTerminalFont({ edit, queued, whenSaved }: ReturnType<typeof useThemeEdits>) {
  const store = useTerminalThemeStore();
  const draft = ref<FontDraft>({ ...store.settings.font });

  const hasFamily = computed(() => parseTerminalFontFamily(draft.value.family) !== null);
  const hasSize = computed(() => isFontSize(draft.value.size));
  const isValid = computed(() => hasFamily.value && hasSize.value);

  function reset(): void {
    draft.value = { ...store.settings.font };
  }

  /** Saves the font. True when the settings hold what the controls show. */
  async function commit(): Promise<boolean> {
    // A control passes on its last value while it loses the focus, so wait for that.
    await nextTick();
    const { family, size } = draft.value;
    if (store.loading || !hasFamily.value || !isFontSize(size)) return false;
    const font = { family: family.trim(), size };
    const saved = await edit((settings) => {
      settings.font = font;
    });
    if (saved && draft.value.family === family && draft.value.size === size) draft.value = { ...font };
    return saved;
  }

  /** Resets everything that could not be saved. */
  async function dropInvalid(): Promise<void> {
    await whenSaved();
    reset();
  }

  watch(
    () => ({ ...store.settings.font }),
    (stored, before) => {
      if (queued.value === 0 && isSameFont(draft.value, before)) draft.value = { ...stored };
    },
  );

  return { draft, hasFamily, hasSize, isValid, reset, commit, dropInvalid };
}

function isFontSize(size: number | undefined): size is number {
  return Number.isInteger(size) && Number(size) >= MIN_FONT_SIZE && Number(size) <= MAX_FONT_SIZE;
}

function isSameFont(draft: FontDraft, font: TerminalFont): boolean {
  return draft.family === font.family && draft.size === font.size;
}
