import { defineAsyncComponent } from 'vue';

/** The terminal emulator is large, so it is loaded after the start of the page. */
export const loadTerminalPane = () => import('./SshTerminalPane.vue');
export const SshTerminalPane = defineAsyncComponent(loadTerminalPane);
