import { useSidePaneResize } from '../../widgets/use_side_pane_resize';

/** Where files can stand beside terminals, and the room that they take there, in pixels. */
export function useFileSides() {
  return {
    left: { min: 260, max: 760, ...useSidePaneResize(420, 260, 'left', 760) },
    right: { min: 260, max: 760, ...useSidePaneResize(420, 260, 'right', 760) },
    bottom: { min: 180, max: 600, ...useSidePaneResize(280, 180, 'bottom', 600) },
  };
}
