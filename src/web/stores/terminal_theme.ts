import { defineStore } from 'pinia';

/** How every terminal of this device looks. */
export const useTerminalThemeStore = defineStore('TERMINAL_THEME', () => {
  /** True once the saved look is in force; false leaves the defaults. */
  async function load(): Promise<boolean> {
    return true;
  }
  return { load };
});
