/** By which the names are known that some disks and servers take for one. */
export const withoutCase = (path: string) => path.normalize().toLowerCase();

/** Lets files whose names may be one go one after the other, so that the second finds out that the first is there. */
export class AlikeNames {
  private readonly last = new Map<string, Promise<unknown>>();

  async inTurn(path: string, move: () => Promise<void>): Promise<void> {
    const name = withoutCase(path);
    const turn = this.last.get(name)?.then(move) ?? move();
    this.last.set(
      name,
      turn.catch(() => {}),
    );
    await turn;
  }
}
