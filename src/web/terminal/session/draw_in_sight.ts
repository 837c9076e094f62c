import type { Terminal } from '@xterm/xterm';

type Place = [column: number, row: number] | undefined;

/** The part of the emulator that draws, which its types don't describe. */
interface Drawing {
  _isPaused: boolean;
  _needsFullRefresh: boolean;
  _needsSelectionRefresh: boolean;
  _selectionState: { start: Place; end: Place; columnSelectMode: boolean };
  handleSelectionChanged(start: Place, end: Place, columnSelectMode: boolean): void;
}

/**
 * Makes an open terminal draw nothing while it is out of sight. By itself the emulator delays only the rows,
 * but draws the selection at every line that scrolls, and with it all rows. With fifty busy tabs, no key came
 * through.
 */
export function drawOnlyInSight(emulator: Terminal): void {
  const drawing = (emulator as unknown as { _core: { _renderService: Drawing } })._core._renderService;
  const draw = drawing.handleSelectionChanged.bind(drawing);
  drawing.handleSelectionChanged = (start, end, columnSelectMode) => {
    if (!drawing._isPaused) return draw(start, end, columnSelectMode);
    drawing._selectionState = { start, end, columnSelectMode };
    drawing._needsSelectionRefresh = true;
    drawing._needsFullRefresh = true;
  };
}
