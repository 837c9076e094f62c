interface Wait {
  distribution: string;
  end: () => void;
}

/** Tells who has left something behind in a distribution when that is gone: with the distribution itself. */
class DistributionEnds {
  private readonly waiting = new Set<Wait>();

  /** Resolves once it has been seen not to run. */
  next(distribution: string): Promise<void> {
    return new Promise((end) => void this.waiting.add({ distribution, end }));
  }

  /** To be called ahead of a look at the running ones, of which it takes the list: what comes later isn't in that. */
  beginLook(): (running: readonly string[]) => void {
    const seen = [...this.waiting];
    return (running) => {
      for (const wait of seen.filter(({ distribution }) => !running.includes(distribution))) {
        this.waiting.delete(wait);
        wait.end();
      }
    };
  }
}

export const distributionEnds = new DistributionEnds();
