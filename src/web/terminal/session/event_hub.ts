export interface EventHub<Event> {
  /** Gives the way to stop listening. */
  subscribe(listener: (event: Event) => unknown): () => void;
  emit(event: Event): void;
}

/**
 * Spreads one event channel of the page to many listeners, since a channel can never be left again.
 * `install` connects the hub's `emit` to the channel; it runs at every subscription and must act only once.
 */
export function createEventHub<Event>(install: () => void): EventHub<Event> {
  const listeners = new Set<(event: Event) => unknown>();
  return {
    subscribe(listener) {
      install();
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    emit(event) {
      for (const listener of [...listeners]) void notify(listener, event);
    },
  };
}

/** One listener's failure, at once or later, is its own: the others still hear of the event. */
async function notify<Event>(listener: (event: Event) => unknown, event: Event): Promise<void> {
  try {
    await listener(event);
  } catch (error) {
    console.error(error);
  }
}
