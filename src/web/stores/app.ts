import { defineStore } from 'pinia';
import { reactive, ref } from 'vue';

export type ToolboxFeature = 'login' | 'command' | 'aiAgent';

/** Where the person is in the program. The navigation, the title bar and the screens share this. */
export const useAppStore = defineStore('appStore', () => {
  /** 1 shows an entry of the side navigation, 0 hides it. */
  const menuData = reactive({ terminal: 1, ftp: 1, panel: 1 });
  /** Whether the side pane of the current screen is unfolded. */
  const issUnfold = ref(true);
  /** What the side pane of the terminal screen shows; 1 is the server list. */
  const memActive = ref(1);
  /** The width of the side panes, the same for all screens. */
  const leftSideWidth = ref(300);
  const toolboxOpenMenus = ref<ToolboxFeature[]>([]);
  const toolboxActiveMenu = ref<ToolboxFeature>();

  function setLeftSideWidth(width: number): void {
    leftSideWidth.value = width;
  }

  function setToolboxActiveMenu(key: ToolboxFeature): void {
    if (toolboxOpenMenus.value.includes(key)) toolboxActiveMenu.value = key;
  }

  function openToolboxMenu(key: ToolboxFeature): void {
    if (!toolboxOpenMenus.value.includes(key)) toolboxOpenMenus.value.push(key);
    toolboxActiveMenu.value = key;
  }

  function closeToolboxMenu(key: ToolboxFeature): void {
    const at = toolboxOpenMenus.value.indexOf(key);
    if (at < 0) return;
    toolboxOpenMenus.value.splice(at, 1);
    if (toolboxActiveMenu.value !== key) return;
    toolboxActiveMenu.value = toolboxOpenMenus.value[at] ?? toolboxOpenMenus.value.at(-1);
  }

  return {
    menuData,
    issUnfold,
    memActive,
    leftSideWidth,
    setLeftSideWidth,
    toolboxOpenMenus,
    toolboxActiveMenu,
    openToolboxMenu,
    setToolboxActiveMenu,
    closeToolboxMenu,
  };
});
