import type { Client } from 'ssh2';

/** Milliseconds. */
export interface Patience {
  /** After a key or a request that nothing has followed for so long, a heartbeat leaves. */
  answered: number;
  /** A line that has carried nothing for so long after a heartbeat is taken for dead, until it carries something. */
  silent: number;
}

/** Most keys are answered at once, if only by their echo. */
const WITH_KEYS: Patience = { answered: 3000, silent: 5000 };

/** What the library asks for signs of life with, of which its types say nothing. */
interface Parts {
  _protocol: { ping(): void };
  /** Answers come in the order of the requests. */
  _callbacks: (() => void)[];
}

/** In the program's own thread these are the terminals'. */
const heartbeats = new Set<Heartbeat>();

/** Another line was found dead, as after waking in another network: each says whether it still carries anything. */
export function doubtLines(): void {
  for (const heartbeat of heartbeats) heartbeat.expect();
}

/**
 * A new login there was let in at once. So an older one that still waits for its shell waits for a dead line, and not for a
 * slow server.
 */
export function hurryLines(place: string): void {
  for (const heartbeat of heartbeats) if (heartbeat.place === place) heartbeat.hurry();
}

/**
 * Keeps a quiet line open and tells when it carries nothing any more. It ends nothing: commands on the server outlive
 * a line that only rests.
 */
export class Heartbeat {
  private heardAt = performance.now();
  /** The first key since something was heard. */
  private typedAt: number | undefined;
  /** When the heartbeat left that has no answer yet. */
  private askedAt: number | undefined;
  private timer: NodeJS.Timeout | undefined;
  private dueAt = Number.POSITIVE_INFINITY;
  isSilent = false;

  constructor(
    private readonly client: Client,
    /** From one heartbeat to the next on a quiet line; zero sends them after unanswered keys only. */
    private readonly intervalMs: number,
    private readonly onChange: (isSilent: boolean) => void,
    private patience = WITH_KEYS,
    /** Where it leads, see `class/place`. */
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

  /** Somebody waits for an answer. */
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

  /** An earlier look stands, and plans the next one. */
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
    // After a standstill of ours, what has arrived meanwhile is read first.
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
