import { onActivated, onDeactivated, type Ref, readonly, ref } from 'vue';

/** False while the screen that the component stands on is kept in the background. */
export function useOnScreen(): Readonly<Ref<boolean>> {
  const isOnScreen = ref(true);
  onActivated(() => {
    isOnScreen.value = true;
  });
  onDeactivated(() => {
    isOnScreen.value = false;
  });
  return readonly(isOnScreen);
}
