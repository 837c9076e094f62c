import { onActivated, onDeactivated, type Ref, readonly, ref } from 'vue';

/** Whether the component's screen is shown. It is false while the screen is kept in the background. */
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
