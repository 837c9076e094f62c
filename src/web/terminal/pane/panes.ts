import { defineAsyncComponent } from 'vue';

/** The emulator is large, and not every start needs it: it loads with the first pane. */
export const SshTerminalPane = defineAsyncComponent(() => import('./SshTerminalPane.vue'));
