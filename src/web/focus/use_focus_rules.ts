import { useDialogFocus } from './dialog_focus';
import { useMousePresses } from './mouse_presses';
import { usePersonActs } from './person_acts';
import { usePlacesOfFocus } from './places';

/** Use this once in the page's frame. The focus then only moves where the person expects it. */
export function useFocusRules(): void {
  usePersonActs();
  usePlacesOfFocus();
  useDialogFocus();
  useMousePresses();
}
