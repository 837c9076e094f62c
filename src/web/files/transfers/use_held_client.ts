import { shallowReadonly, shallowRef, watch } from 'vue';

/**
 * Keeps up to date the list that a component shows, and lets go of it as soon as the component shows another
 * one or none.
 */
export function useHeldClient<Client extends { retain(): () => void }>(wanted: () => Client | undefined) {
  const held = shallowRef<Client>();
  watch(
    wanted,
    (client, _, onCleanup) => {
      held.value = client;
      if (client) onCleanup(client.retain());
    },
    { immediate: true },
  );
  return shallowReadonly(held);
}
