import type { Client } from 'ssh2';

/** How long a heartbeat waits, in milliseconds. */
export interface Patience {
  /** After a key or a request that nothing has followed for so long, a heartbeat leaves. */
  answered: number;
  /** A line that has carried nothing for so long after a heartbeat is taken for dead, until it carries something. */
  silent: number;
}

/** Used while a person types: most keys are answered at once, if only by their echo. */
const WITH_KEYS: Patience = { answered: 3000, silent: 5000 };

/** The parts of the library that send a request for a sign of life. Its types leave them out. */
interface Parts {
  _protocol: { ping(): void };
  /** Called in the order of the requests, as the answers come in. */
  _callbacks: (() => void)[];
}

/** All heartbeats of this thread; in the program's main thread these are the terminals'. */
const heartbeats = new Set<Heartbeat>();

/**
 * Called when one line was found dead, as after waking in another network: every other line is asked whether
 * it still carries anything.
 */
export function doubtLines(): void {
  for (const heartbeat of heartbeats) heartbeat.expect();
}

/**
 * Called when a new login at this place was let in at once. An older one that still waits for its shell then
 * waits for a dead line, not for a slow server.
 */
export function hurryLines(place: string): void {
  for (const heartbeat of heartbeats) if (heartbeat.place === place) heartbeat.hurry();
}

/**
 * Keeps a quiet line open and tells when it carries nothing any more. The connection isn't ended for that:
 * commands on the server outlive a line that only rests.
 */
export class Heartbeat {
  private heardAt = performance.now();
  /** When the first key since the last sign of the server was typed. */
  private typedAt: number | undefined;
  /** When the heartbeat that has no answer yet was sent. */
  private askedAt: number | undefined;
  private timer: NodeJS.Timeout | undefined;
  private dueAt = Number.POSITIVE_INFINITY;
  isSilent = false;

  constructor(
    private readonly client: Client,
    /**
     * The time from one heartbeat to the next on a quiet line; zero sends them after unanswered keys only.
     */
    private readonly intervalMs: number,
    private readonly onChange: (isSilent: boolean) => void,
    private patience = WITH_KEYS,
    /** The server that the line leads to, see `class/place`. */
    readonly place = '',
  ) {
    heartbeats.add(this);
    this.plan();
  }

  /** The server has sent something, whatever it was. */
  hear(): void {
    this.heardAt = performance.now();
    this.typedAt = undefined;
    this.askedAt = undefined;
    if (!this.isSilent) return;
    this.isSilent = false;
    this.onChange(false);
    this.plan();
  }

  /** Somebody waits for an answer from the server. */
  expect(): void {
    this.typedAt ??= performance.now();
    this.plan();
  }

  hurry(): void {
    this.patience = WITH_KEYS;
    this.plan();
  }

  stop(): void {
    heartbeats.delete(this);
    clearTimeout(this.timer);
    this.dueAt = Number.NEGATIVE_INFINITY;
  }

  /** A timer that is due earlier stays, and plans the next one when it fires. */
  private plan(): void {
    const at = this.nextStep();
    if (at >= this.dueAt) return;
    clearTimeout(this.timer);
    this.dueAt = at;
    this.timer = setTimeout(() => this.look(), Math.max(0, at - performance.now())).unref();
  }

  private nextStep(): number {
    if (this.isSilent) return Number.POSITIVE_INFINITY;
    if (this.askedAt !== undefined) return this.askedAt + this.patience.silent;
    const byInterval = this.intervalMs > 0 ? this.heardAt + this.intervalMs : Number.POSITIVE_INFINITY;
    return Math.min(byInterval, (this.typedAt ?? Number.POSITIVE_INFINITY) + this.patience.answered);
  }

  private look(): void {
    // After this thread stood still, what has arrived meanwhile is read first.
    setImmediate(() => {
      if (this.dueAt === Number.NEGATIVE_INFINITY) return;
      this.dueAt = Number.POSITIVE_INFINITY;
      if (this.nextStep() <= performance.now()) this.step();
      this.plan();
    });
  }

  private step(): void {
    if (this.askedAt === undefined) {
      this.askedAt = performance.now();
      const { _protocol, _callbacks } = this.client as unknown as Parts;
      _callbacks.push(() => {});
      _protocol.ping();
    } else {
      this.isSilent = true;
      this.onChange(true);
    }
  }
}
