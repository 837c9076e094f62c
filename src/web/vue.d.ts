/// <reference types="vite/client" />
/// <reference types="element-plus/global" />
import type { AriaAttributes } from 'vue';

declare module 'vue' {
  interface HTMLAttributes {
    popover?: 'auto' | 'manual';
    /** The id of the popover that a button opens and closes. */
    popovertarget?: string;
  }

  /** What every component hands on to its root element. */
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
