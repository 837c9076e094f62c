/**
 * The length of a part, which holds some thousand lines. The last one to two parts are kept, so that nothing
 * has to be cut while a shell prints.
 */
const PART_CHARACTERS = 128 * 1024;
/**
 * The sequences by which a program switches the terminal's modes, such as the alternate screen, the mouse,
 * and the marks around a paste.
 */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
const MODES = /\x1b\[\?([\d;]+)([hl])/g;
/** Such a sequence is no longer than this, and may lie across the cut between two parts. */
const SEAM = 24;

/** Keeps the last output of a terminal, unchanged, so that a new page can draw it. */
export class RecentOutput {
  private older = '';
  private newer = '';
  /** The modes that were switched in output which is no longer kept, the latest last. */
  private readonly modes = new Map<string, string>();
  private isCut = false;

  add(text: string): void {
    this.newer += text;
    if (this.newer.length < PART_CHARACTERS) return;
    this.isCut ||= this.older !== '';
    for (const [sequence, mode = ''] of (this.older + this.newer.slice(0, SEAM)).matchAll(MODES)) {
      this.modes.delete(mode);
      this.modes.set(mode, sequence);
    }
    this.older = this.newer;
    this.newer = '';
  }

  read(): string {
    // After a cut, the first line may lack its beginning, so it is left out.
    const start = this.isCut ? this.older.indexOf('\n') + 1 : 0;
    return [...this.modes.values()].join('') + this.older.slice(start) + this.newer;
  }

  clear(): void {
    this.older = '';
    this.newer = '';
    this.modes.clear();
  }
}
