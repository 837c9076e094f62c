import { defineAsyncComponent } from 'vue';

/** Brings the emulator along, so it loads when the first preview is opened. */
export const TerminalThemePreview = defineAsyncComponent(() => import('./TerminalThemePreview.vue'));
