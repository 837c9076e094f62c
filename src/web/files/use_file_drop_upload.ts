import { onBeforeUnmount, ref } from 'vue';

interface FileDropUpload {
  /**
   * Gets the absolute paths on this machine, once they are known. Dropped things without a path are left out.
   */
  onDrop(paths: Promise<string[]>, count: number): unknown;
  canDrop?(): boolean;
}

/**
 * Takes files that are dragged onto a pane from the desktop. The pane binds `dropHandlers` to its element.
 */
export function useFileDropUpload({ onDrop, canDrop }: FileDropUpload) {
  const isDragOver = ref(false);
  /** How many elements the drag is over. It enters a child of the pane before it leaves the pane itself. */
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
    // The event loses its files at the first `await`.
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
        // The pointer shows whether files can be dropped now. They can't before the server has shown a
        // folder, for example.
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
