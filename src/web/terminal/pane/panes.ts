import { defineAsyncComponent } from 'vue';

/** The emulator is large, and no start waits for it. */
export const loadTerminalPane = () => import('./SshTerminalPane.vue');
export const SshTerminalPane = defineAsyncComponent(loadTerminalPane);
