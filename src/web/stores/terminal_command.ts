import { defineStore } from 'pinia';
import { ref } from 'vue';

/** The terminals that get a command: the one with the focus, all of this server, or all of every server. */
export const CommandScope = { pane: 0, server: 1, all: 2 } as const;

/** The command that is being typed for servers. The command bars of all tabs show the same one. */
export const useTerminalCommandStore = defineStore('terminalCommand', () => {
  const commandValue = ref('');
  /** One of `CommandScope`. */
  const currentType = ref<number>(CommandScope.pane);

  function clearCommandValue(): void {
    commandValue.value = '';
    currentType.value = CommandScope.pane;
  }

  return { commandValue, currentType, clearCommandValue };
});
