import { defineAsyncComponent } from 'vue';

/** Loaded only when the first preview is opened, since it needs the terminal emulator. */
export const TerminalThemePreview = defineAsyncComponent(() => import('./TerminalThemePreview.vue'));
