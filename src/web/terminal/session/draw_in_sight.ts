import type { Terminal } from '@xterm/xterm';

type Place = [column: number, row: number] | undefined;

/** What the emulator draws with, of which its types say nothing. */
interface Drawing {
  _isPaused: boolean;
  _needsFullRefresh: boolean;
  _needsSelectionRefresh: boolean;
  _selectionState: { start: Place; end: Place; columnSelectMode: boolean };
  handleSelectionChanged(start: Place, end: Place, columnSelectMode: boolean): void;
}

/**
 * Has an open terminal that is out of sight draw nothing until it is shown again. The emulator itself lets only
 * the rows wait: at every line that scrolls it draws the selection anew, and with it all rows, so that beside
 * fifty busy tabs no key came through.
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
