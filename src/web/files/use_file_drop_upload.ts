import { onBeforeUnmount, ref } from 'vue';

interface FileDropUpload {
  /** Gets the absolute paths on this machine, once they are known. There are none when nothing came that has one. */
  onDrop(paths: Promise<string[]>, count: number): unknown;
  canDrop?(): boolean;
}

/** Files that are dragged onto a pane from the desktop. The pane binds the handlers to its element. */
export function useFileDropUpload({ onDrop, canDrop }: FileDropUpload) {
  const isDragOver = ref(false);
  /** Entering a child of the pane comes before leaving the pane itself. */
  let entered = 0;

  function reset(): void {
    entered = 0;
    isDragOver.value = false;
  }
  onBeforeUnmount(reset);

  function carriesFiles(event: DragEvent): boolean {
    if (!event.dataTransfer?.types.includes('Files')) return false;
    event.preventDefault();
    return true;
  }

  async function pathsOf(files: File[]): Promise<string[]> {
    const found = await Promise.all(files.map((file) => window.utils.getPathForFile(file)));
    return found.flatMap((path) => (path.ok && path.data ? [path.data] : []));
  }

  function drop(event: DragEvent): void {
    if (!carriesFiles(event)) return;
    reset();
    if (canDrop?.() === false) return;
    // The event forgets its files at the first wait.
    const files = [...(event.dataTransfer?.files ?? [])];
    void onDrop(pathsOf(files), files.length);
  }

  return {
    isDragOver,
    dropHandlers: {
      onDragenter(event: DragEvent): void {
        if (!carriesFiles(event)) return;
        entered += 1;
        isDragOver.value = true;
      },
      onDragover(event: DragEvent): void {
        if (!carriesFiles(event)) return;
        // The pointer says whether they can be dropped here now, such as before the server has shown a folder.
        if (event.dataTransfer) event.dataTransfer.dropEffect = canDrop?.() === false ? 'none' : 'copy';
        isDragOver.value = true;
      },
      onDragleave(event: DragEvent): void {
        if (!carriesFiles(event)) return;
        entered = Math.max(0, entered - 1);
        if (entered === 0) isDragOver.value = false;
      },
      onDrop: drop,
    },
  };
}
