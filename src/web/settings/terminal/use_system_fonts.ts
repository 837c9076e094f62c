/*
 * Reads the names of the installed fonts through `window.settings` and puts them in order for a
 * list. Nothing is read until `load` is called; it moves `state` to 'loading' and then to whatever
 * `read` found. `fonts` changes just before a successful end, so a failed read leaves the earlier
 * list in place.
 */
import { onScopeDispose, ref, shallowRef } from 'vue';
import { parseTerminalFontFamily } from '../../../rules/terminal_theme';
import { withSettingsTimeout } from '../../stores/settings_timeout';
import { quoteFontFamily } from '../../stores/terminal_look';

type FontsState = 'idle' | 'loading' | 'ready' | 'error' | 'unsupported';

/** The fonts that are installed on this machine, starting with those for terminals. */
export function useSystemFonts() {
  const fonts = shallowRef<string[]>([]);
  const state = ref<FontsState>('idle');
  const disposal = new AbortController();
  onScopeDispose(() => disposal.abort());

  async function load(): Promise<void> {
    if (state.value === 'loading') return;
    state.value = 'loading';
    state.value = await read();
  }

  async function read(): Promise<FontsState> {
    try {
      const answer = await withSettingsTimeout(() => window.settings.getSystemFonts(), disposal.signal);
      if (!answer.ok) return answer.code === 'SYSTEM_FONTS_UNSUPPORTED' ? 'unsupported' : 'error';
      // One name that doesn't parse discards the whole answer.
      if (!answer.data.every((name: string) => parseTerminalFontFamily(name))) return 'error';
      fonts.value = sortFontFamilies(answer.data);
      return 'ready';
    } catch {
      return 'error';
    }
  }

  return { fonts, state, load };
}

/** Sorts fonts by name, with fixed-width fonts before all others. */
function sortFontFamilies(families: string[]): string[] {
  const pencil = new OffscreenCanvas(1, 1).getContext('2d');
  const isFixed = (family: string): boolean => {
    if (!pencil) return false;
    // A family that the canvas can't find is measured as sans-serif, and so counts as
    // proportional.
    pencil.font = `16px ${quoteFontFamily(family)}, sans-serif`;
    const widths = ['i', 'W', '0', ' '].map((character) => pencil.measureText(character.repeat(8)).width);
    // Eight "i" as wide as eight "W" mean a fixed width; the tolerance absorbs rounding.
    return Math.min(...widths) > 0 && Math.max(...widths) - Math.min(...widths) < 0.1;
  };
  const fixed = new Set(families.filter(isFixed));
  return families.toSorted((a, b) => Number(fixed.has(b)) - Number(fixed.has(a)) || a.localeCompare(b));
}
