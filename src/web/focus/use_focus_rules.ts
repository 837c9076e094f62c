import { useDialogFocus } from './dialog_focus';
import { usePersonActs } from './person_acts';
import { usePlacesOfFocus } from './places';

/** For the page's frame, once: the focus goes only where the person awaits it. */
export function useFocusRules(): void {
  usePersonActs();
  usePlacesOfFocus();
  useDialogFocus();
}
