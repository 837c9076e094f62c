import { shallowReactive } from 'vue';

/** The element of each tab that its panes are drawn into. */
const hosts = shallowReactive(new Map<string, HTMLElement>());

export function getPaneHost(tabId: string): HTMLElement | undefined {
  return hosts.get(tabId);
}

/** Gives the way to take the element back, which leaves a successor in place. */
export function registerPaneHost(tabId: string, element: HTMLElement): () => void {
  hosts.set(tabId, element);
  return () => {
    if (hosts.get(tabId) === element) hosts.delete(tabId);
  };
}
