interface Wait {
  distribution: string;
  end: () => void;
}

/**
 * When a run may have left processes behind in a distribution, only the end of the distribution proves that
 * they are gone. This tells those who wait for it.
 */
class DistributionEnds {
  private readonly waiting = new Set<Wait>();

  /** Resolves once the distribution was seen not to run. */
  next(distribution: string): Promise<void> {
    return new Promise((end) => void this.waiting.add({ distribution, end }));
  }

  /**
   * Call this before asking which distributions run, and the returned function with the answer. It leaves out
   * waits that began after the question, since the answer may be older than they are.
   */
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
