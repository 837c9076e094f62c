import { readonly, ref, shallowRef } from 'vue';

/** How many folders are kept to go back to. */
const MAX_KEPT = 100;

/** The folders that a pane has shown, the latest last, to go back and forth between them. */
export function useFolderHistory() {
  const paths = shallowRef<readonly string[]>([]);
  /** The index of the folder on screen. */
  const place = ref(-1);

  return {
    place: readonly(place),
    /** The folder at an index; undefined beyond either end. */
    pathAt: (at: number) => paths.value[at],
    /**
     * The index one step back or forward from `next`, which the person is on the way to, or else from the
     * folder on screen.
     */
    step(by: -1 | 1, next?: { place?: number | undefined }): number {
      // One step back from a new folder is the folder that is still on screen. There is none after a new
      // folder.
      if (next && next.place === undefined) return by < 0 ? place.value : paths.value.length;
      return (next?.place ?? place.value) + by;
    },
    /** Notes that a folder is on screen. `at` is its index if the person went back or forward to it. */
    visit(path: string, at?: number): void {
      if (at !== undefined) place.value = at;
      else if (paths.value[place.value] !== path) {
        paths.value = [...paths.value.slice(0, place.value + 1), path].slice(-MAX_KEPT);
        place.value = paths.value.length - 1;
      }
    },
  };
}
