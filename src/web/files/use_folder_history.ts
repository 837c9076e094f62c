import { readonly, ref, shallowRef } from 'vue';

/** So many folders can be gone back to. */
const MAX_KEPT = 100;

/** The folders that a pane has shown, the latest last, to go back and forth between them. */
export function useFolderHistory() {
  const paths = shallowRef<readonly string[]>([]);
  /** Of the folder on screen. */
  const place = ref(-1);

  return {
    place: readonly(place),
    /** Undefined beyond either end. */
    pathAt: (at: number) => paths.value[at],
    /** The place one step back or forth from there, or from the folder that the person is on the way to. */
    step(by: -1 | 1, next?: { place?: number | undefined }): number {
      // Back from a new folder is where one still is, and nothing lies beyond it.
      if (next && next.place === undefined) return by < 0 ? place.value : paths.value.length;
      return (next?.place ?? place.value) + by;
    },
    /** A folder is on screen now, with its place if the person went back or forth to it. */
    visit(path: string, at?: number): void {
      if (at !== undefined) place.value = at;
      else if (paths.value[place.value] !== path) {
        paths.value = [...paths.value.slice(0, place.value + 1), path].slice(-MAX_KEPT);
        place.value = paths.value.length - 1;
      }
    },
  };
}
