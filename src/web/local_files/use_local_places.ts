import { ref, shallowRef } from 'vue';
import type { LocalFileLocations } from '../../types/local_file';
import { codeOf } from '../failure';
import { readAgain } from '../read_again';

/** Places to start from on this machine: the home folder, drives and mounted disks. */
export function useLocalPlaces() {
  const places = shallowRef<LocalFileLocations>();
  const isLoading = ref(false);
  /** The error code if the places could not be found. */
  const error = ref<string>();

  const load = readAgain(async () => {
    isLoading.value = true;
    const answer = await window.localFile.getLocations();
    isLoading.value = false;
    error.value = answer.ok ? undefined : codeOf(answer);
    if (answer.ok) places.value = answer.data;
  });

  return { places, isLoading, error, load };
}
