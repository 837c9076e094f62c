/**
 * Moves and resizes a window that has no system frame.
 *
 * The page marks its title bar with the attribute `data-window-drag`: pressing and moving there moves
 * the window, a double click maximises it. Links, buttons and fields inside never drag; anything else
 * opts out with `data-window-drag="no"`. The window's edges resize it without any mark.
 */

import { EDGE_WIDTH, hasEdges } from '../rules/window_edges';

const NEVER_DRAGS = 'a, button, input, select, textarea, [role="button"], [data-window-drag="no"]';
/** A press that moves less than this counts as a click. */
const MOVE_FROM = 3;

/** The edges that follow the pointer; empty if the whole window does. */
export type Grip = '' | 'n' | 's' | 'e' | 'w' | 'ne' | 'nw' | 'se' | 'sw';

/** How far the pointer has moved since the press, in the screen's own pixels. */
export interface GripMove {
  grip: Grip;
  /** Only sent with the first move: where in the window's width the press was, from 0 to 1. */
  press?: { across: number };
  x: number;
  y: number;
}

export interface WindowControls {
  move(move: GripMove): void;
  toggleMaximize(): void;
}

export function installWindowGrip(controls: WindowControls): void {
  addEventListener('pointerdown', (event) => {
    if (!event.defaultPrevented && isTitleBar(event)) follow(event, '', controls);
  });
  // A press on the title bar doesn't move the focus.
  addEventListener('mousedown', (event) => {
    if (isTitleBar(event)) event.preventDefault();
  });
  addEventListener('dblclick', (event) => {
    if (isTitleBar(event)) controls.toggleMaximize();
  });
  addEventListener('DOMContentLoaded', () => addEdges(controls), { once: true });
}

function isTitleBar({ target, clientX, clientY }: MouseEvent): boolean {
  if (!(target instanceof Element) || target.closest(NEVER_DRAGS)) return false;
  if (target.closest('[data-window-drag]')) return true;
  // The dimmed area around an open dialog covers the title bar too.
  const isShade = target.matches('[role="dialog"]');
  return (
    isShade && document.elementsFromPoint(clientX, clientY).some((one) => one.matches('[data-window-drag]'))
  );
}

/** The place and size of each edge. Corners are larger, since they are harder to hit. */
const EDGES: Record<Exclude<Grip, ''>, string> = {
  n: `top:0;left:0;right:0;height:${EDGE_WIDTH}px`,
  s: `bottom:0;left:0;right:0;height:${EDGE_WIDTH}px`,
  w: `top:0;bottom:0;left:0;width:${EDGE_WIDTH}px`,
  e: `top:0;bottom:0;right:0;width:${EDGE_WIDTH}px`,
  nw: 'top:0;left:0;width:8px;height:8px',
  ne: 'top:0;right:0;width:8px;height:8px',
  sw: 'bottom:0;left:0;width:8px;height:8px',
  se: 'bottom:0;right:0;width:8px;height:8px',
};

function addEdges(controls: WindowControls): void {
  const edges = document.createElement('div');
  for (const [grip, place] of Object.entries(EDGES) as [Exclude<Grip, ''>, string][]) {
    const edge = document.createElement('div');
    edge.style.cssText = `position:fixed;z-index:2147483647;cursor:${grip}-resize;${place}`;
    edge.addEventListener('pointerdown', (event) => {
      event.preventDefault();
      follow(event, grip, controls);
    });
    edges.append(edge);
  }
  const update = () => {
    edges.hidden = !hasEdges();
  };
  addEventListener('resize', update);
  update();
  document.documentElement.append(edges);
}

function follow(start: PointerEvent, grip: Grip, controls: WindowControls): void {
  if (start.button !== 0) return;
  let latest = start;
  let begun = false;
  let frame = 0;
  const send = () => {
    frame = 0;
    const x = (latest.screenX - start.screenX) * devicePixelRatio;
    const y = (latest.screenY - start.screenY) * devicePixelRatio;
    controls.move({ grip, x, y, ...(!begun && { press: { across: start.clientX / innerWidth } }) });
    begun = true;
  };
  const move = (event: PointerEvent) => {
    latest = event;
    if (!begun && Math.hypot(event.screenX - start.screenX, event.screenY - start.screenY) < MOVE_FROM)
      return;
    // The pointer is captured only now, since that would keep a click from the element that it was meant for.
    document.documentElement.setPointerCapture(start.pointerId);
    // The window can't be drawn more often than once in each frame of the screen.
    if (frame === 0) frame = requestAnimationFrame(send);
  };
  const end = () => {
    removeEventListener('pointermove', move);
    removeEventListener('pointerup', end);
    removeEventListener('pointercancel', end);
  };
  addEventListener('pointermove', move);
  addEventListener('pointerup', end);
  addEventListener('pointercancel', end);
}
