/// <reference types="vite/client" />
/// <reference types="element-plus/global" />
import type { AriaAttributes } from 'vue';

declare module 'vue' {
  interface HTMLAttributes {
    popover?: 'auto' | 'manual';
  }

  /** What every component hands on to its root element. */
  interface ComponentCustomProps extends AriaAttributes {
    id?: string;
    role?: string;
    title?: string;
    tabindex?: number;
    form?: string;
    onClick?: (event: MouseEvent) => void;
    onKeydown?: (event: KeyboardEvent) => void;
    onContextmenu?: (event: MouseEvent) => void;
    onSubmit?: (event: Event) => void;
  }
}
