import { shallowReactive } from 'vue';

/** The element into which the panes of a tab are drawn, by the tab's id. */
const hosts = shallowReactive(new Map<string, HTMLElement>());

export function getPaneHost(tabId: string): HTMLElement | undefined {
  return hosts.get(tabId);
}

/** Returns the function that takes the element out again, unless another one has replaced it. */
export function registerPaneHost(tabId: string, element: HTMLElement): () => void {
  hosts.set(tabId, element);
  return () => {
    if (hosts.get(tabId) === element) hosts.delete(tabId);
  };
}
