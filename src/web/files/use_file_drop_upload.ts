import { onBeforeUnmount, ref } from 'vue';

interface FileDropUpload {
  /** Absolute paths on this machine. */
  onDrop(paths: string[]): unknown;
  /** Nothing came that has a path. */
  onInvalid?(): void;
  canDrop?(): boolean;
}

/** Files that are dragged onto a pane from the desktop. The pane binds the handlers to its element. */
export function useFileDropUpload({ onDrop, onInvalid, canDrop }: FileDropUpload) {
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

  async function drop(event: DragEvent): Promise<void> {
    if (!carriesFiles(event)) return;
    reset();
    if (canDrop?.() === false) return;
    // The event forgets its files at the first wait.
    const files = [...(event.dataTransfer?.files ?? [])];
    const paths: string[] = [];
    for (const file of files) {
      const path = await window.utils.getPathForFile(file);
      if (path.ok && path.data) paths.push(path.data);
    }
    if (paths.length > 0) await onDrop(paths);
    else onInvalid?.();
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
        if (event.dataTransfer) event.dataTransfer.dropEffect = 'copy';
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
