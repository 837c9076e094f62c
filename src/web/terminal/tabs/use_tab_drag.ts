import { computed, onUnmounted, ref, watch } from 'vue';
import { t } from '../../locales';
import { usePaneLayoutTree } from '../../stores/pane_layout_tree';
import { isLeftByDrag } from '../../widgets/lists/left_by_drag';
import { beginLayoutDrag, endLayoutDrag, getDragSource, getDropTab, setDropTab } from '../layout/layout_drag';
import type { TabBarProps, TabView } from './tab_view';
import type { TabMoves } from './use_tab_moves';

/**
 * In milliseconds. A tab opens when something is held over it for this long, so that the person sees where it
 * would land.
 */
const OPEN_AFTER = 360;

interface Actions {
  /** Shows a tab; with `focus` it gets the keys, too. */
  activate(tabId: string, focus: boolean): void;
  detach(tabId: string, paneId: string): void;
}

/** Lets the person drag a tab onto another one, or a pane onto a tab or the empty part of the strip. */
export function useTabDrag(bar: Readonly<TabBarProps>, moves: TabMoves, actions: Actions) {
  const layouts = usePaneLayoutTree();
  const rejectedTabId = ref('');
  const overStrip = ref(false);
  /** What is being dragged, if it comes from this tab bar. */
  const source = computed(() => {
    const current = getDragSource();
    return current && moves.isOurs(current) ? current : undefined;
  });
  let hovered = { tabId: '', timer: 0 };
  /** The id of the tab that showed before the drag opened others. */
  let before: string | undefined;

  function mark({ drop = '', rejected = '', strip = false }): void {
    setDropTab(drop);
    rejectedTabId.value = rejected;
    overStrip.value = strip;
    if (hovered.tabId === drop) return;
    clearTimeout(hovered.timer);
    hovered = { tabId: drop, timer: drop ? window.setTimeout(openHovered, OPEN_AFTER) : 0 };
  }

  function openHovered(): void {
    const { tabId } = hovered;
    if (!bar.active || !source.value || getDropTab() !== tabId || tabId === bar.activeKey) return;
    before ??= bar.activeKey;
    actions.activate(tabId, false);
  }

  function start(event: DragEvent, tab: TabView): void {
    if (!moves.isOpen() || !tab.terminal || !layouts.getLayout(tab.id) || !event.dataTransfer) {
      event.preventDefault();
      return;
    }
    event.dataTransfer.setData('text/plain', tab.id);
    event.dataTransfer.effectAllowed = 'move';
    beginLayoutDrag(moves.sourceOf(tab.id));
  }

  function take(event: DragEvent): void {
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'move';
  }

  function overTab(event: DragEvent, tab: TabView): void {
    if (!source.value) return;
    event.stopPropagation();
    if (!tab.terminal || tab.id === source.value.tabId) mark({});
    else if (moves.accepts(tab.id, source.value)) {
      take(event);
      mark({ drop: tab.id });
    } else mark({ rejected: tab.id });
  }

  function overEmptyStrip(event: DragEvent): void {
    const dragged = source.value;
    const accepted = dragged?.kind === 'pane' && moves.mayDetach(dragged.tabId, dragged.paneId);
    if (dragged) mark({ strip: accepted });
    if (accepted) take(event);
  }

  function leave(event: DragEvent): void {
    if (source.value && isLeftByDrag(event)) mark({});
  }

  function dropOnTab(event: DragEvent, tab: TabView): void {
    const dragged = source.value;
    if (!dragged) return;
    event.stopPropagation();
    event.preventDefault();
    if (!moves.move(tab.id, dragged)) return;
    before = undefined;
    endLayoutDrag();
    actions.activate(tab.id, true);
  }

  function dropOnStrip(event: DragEvent): void {
    const dragged = source.value;
    if (!dragged || !overStrip.value) return;
    event.preventDefault();
    before = undefined;
    endLayoutDrag();
    actions.detach(dragged.tabId, dragged.paneId);
  }

  // However the drag ends, the tab that showed before it comes back, unless something was dropped on another
  // one, and the terminals have the keys again. This watches the state, since the browser sends no `dragend`
  // when the dragged tab's element is gone.
  watch(source, (dragged) => {
    if (dragged) return;
    mark({});
    endLayoutDrag();
    const shown = bar.tabs.find(({ id }) => id === before)?.id ?? bar.activeKey;
    before = undefined;
    actions.activate(shown, true);
  });
  watch(
    () => bar.active,
    (active) => {
      if (!active && source.value) endLayoutDrag();
    },
  );
  onUnmounted(() => {
    clearTimeout(hovered.timer);
    if (source.value) endLayoutDrag();
  });

  const hint = computed(() => {
    if (!source.value || !bar.active) return undefined;
    const isTab = source.value.kind === 'tab';
    const rejected = rejectedTabId.value !== '';
    const text = () => {
      // A tab with panes refuses only what it has no room for.
      if (rejected) return layouts.getLayout(rejectedTabId.value) ? 'paneRejected' : 'tabRejected';
      if (getDropTab()) return isTab ? 'mergeTab' : 'movePane';
      if (overStrip.value) return 'newTab';
      return isTab ? 'tabIdle' : 'paneIdle';
    };
    return { rejected, text: t(`terminal.split.dragHint.${text()}`) };
  });

  return {
    rejectedTabId,
    hint,
    start,
    overTab,
    dropOnTab,
    overEmptyStrip,
    dropOnStrip,
    leave,
  };
}
