/// <reference types="vite/client" />
/// <reference types="element-plus/global" />
import type { AriaAttributes } from 'vue';

declare module 'vue' {
  interface HTMLAttributes {
    popover?: 'manual';
  }

  /** Attributes that every component passes on to its root element. */
  interface ComponentCustomProps extends AriaAttributes {
    id?: string;
    role?: string;
    title?: string;
    tabindex?: number;
    form?: string;
    spellcheck?: 'true' | 'false';
    draggable?: boolean;
    onClick?: (event: MouseEvent) => void;
    onDblclick?: (event: MouseEvent) => void;
    onMousedown?: (event: MouseEvent) => void;
    onKeydown?: (event: KeyboardEvent) => void;
    onKeypress?: (event: KeyboardEvent) => void;
    onContextmenu?: (event: MouseEvent) => void;
    onDragstart?: (event: DragEvent) => void;
    onDragenter?: (event: DragEvent) => void;
    onDragover?: (event: DragEvent) => void;
    onDragleave?: (event: DragEvent) => void;
    onDrop?: (event: DragEvent) => void;
    onSubmit?: (event: Event) => void;
  }
}
