import { sendToPage } from '../../common/common';
import { lazy } from '../../common/lazy';
import { onQuit } from '../../common/quit';
import type { LocalIpcContext } from '../../types/local_ipc_context';
import type { LocalTerminalSnapshot, LocalTerminalStartParams } from '../../types/local_terminal';
import { requireUuid } from '../local/checks';
import { LocalError } from '../local/local_error';
import { requireFields } from '../local/requests';
import { callerSignal, onLocalIpcInvalidated } from '../page_document/caller';
import { defaultClock } from './clock';
import { prepareLocalTerminalLaunch } from './profiles/launch';
import { type LocalTerminalProfiles, localTerminalProfiles } from './profiles/profiles';
import {
  parseDisconnect,
  parseStartParams,
  requireDimension,
  requireInput,
  requireSequence,
} from './requests';
import { type LocalTerminalAgentContext, LocalTerminalSession, type SessionDependencies } from './session';
import { StartIntent } from './start_intent';

export interface SessionsDependencies extends SessionDependencies {
  /** Aborted when that document goes; throws when it has gone already. */
  callerSignal(context: LocalIpcContext): AbortSignal;
  profiles: Pick<LocalTerminalProfiles, 'captureForSession'>;
  prepare?: typeof prepareLocalTerminalLaunch;
}

/** Starts and cancellations of one page document; only a broken page gets here. */
const INTENT_LIMIT = 4096;

/** A request that was cancelled before it came. */
const CANCELLED = 'cancelled';

/** One life of a page document, with the terminals that it started. */
interface Owner {
  context: LocalIpcContext;
  /** Aborted when the document goes. */
  signal: AbortSignal;
  intents: Map<string, StartIntent | typeof CANCELLED>;
  /** The document has gone; what is left of it is being closed. */
  invalidated: boolean;
}

interface Entry {
  owner: Owner;
  intent: StartIntent;
  session: LocalTerminalSession;
}

/** All local terminals of the program. Each belongs to the page document that started it, and ends with it. */
export class LocalTerminalSessions {
  private readonly owners = new Map<string, Owner>();
  private readonly sessions = new Map<string, Entry>();
  private shuttingDown = false;

  constructor(private readonly dependencies: SessionsDependencies) {}

  /** The same request gives the same terminal, however often it comes. */
  start(context: LocalIpcContext, value: unknown, fromHostDirectory = false): Promise<LocalTerminalSnapshot> {
    const params = parseStartParams(value);
    if (fromHostDirectory && params.workingDirectory === null) throw new LocalError('LOCAL_REQUEST_INVALID');
    const owner = this.owner(context);
    const fingerprint = JSON.stringify([params, fromHostDirectory]);
    const present = owner.intents.get(params.requestId);
    if (present === CANCELLED) throw new LocalError('LOCAL_OPERATION_CANCELED');
    if (present && present.fingerprint !== fingerprint) throw new LocalError('LOCAL_REQUEST_CONFLICT');
    if (present) return present.result;
    requireRoom(owner);
    const intent = new StartIntent(fingerprint, owner.signal, this.dependencies.clock ?? defaultClock);
    owner.intents.set(params.requestId, intent);
    void this.launch(owner, intent, params, fromHostDirectory);
    return intent.result;
  }

  /** In the order in which they were started, ended ones too. */
  listSessions(context: LocalIpcContext): LocalTerminalSnapshot[] {
    const owner = this.owner(context);
    return [...this.sessions.values()]
      .filter((entry) => entry.owner === owner)
      .map(({ session }) => session.snapshot());
  }

  getSessionContext(context: LocalIpcContext, sessionId: unknown): LocalTerminalSnapshot {
    return this.find(context, sessionId).session.snapshot();
  }

  captureAgentContext(context: LocalIpcContext, sessionId: unknown): LocalTerminalAgentContext {
    return this.find(context, sessionId).session.captureAgentContext();
  }

  input(context: LocalIpcContext, value: unknown): void {
    const { sessionId, data } = requireFields(value, ['sessionId', 'data']);
    const text = requireInput(data);
    this.find(context, sessionId).session.input(text);
  }

  resize(context: LocalIpcContext, value: unknown): void {
    const { sessionId, rows, cols } = requireFields(value, ['sessionId', 'rows', 'cols']);
    this.find(context, sessionId).session.resize(requireDimension(rows), requireDimension(cols));
  }

  acknowledgeOutput(context: LocalIpcContext, value: unknown): void {
    const { sessionId, sequence } = requireFields(value, ['sessionId', 'sequence']);
    const last = requireSequence(sequence);
    this.find(context, sessionId).session.acknowledge(last);
  }

  changeDirectory(context: LocalIpcContext, value: unknown): Promise<void> {
    const { sessionId, path } = requireFields(value, ['sessionId', 'path']);
    return this.find(context, sessionId).session.changeDirectory(path);
  }

  /** Completes when the terminal has ended, or its start is off. */
  async disconnect(context: LocalIpcContext, value: unknown): Promise<void> {
    const { target, force, discardOutput } = parseDisconnect(value);
    const intent =
      'sessionId' in target
        ? this.find(context, target.sessionId).intent
        : this.findOrRefuse(this.owner(context), target.requestId);
    if (!intent) return;
    intent.cancel('LOCAL_OPERATION_CANCELED');
    await intent.session?.close(force, false, discardOutput);
  }

  /**
   * Ends all that a document has left behind, and forgets it. Whatever can't be ended is kept, so that a
   * later call can try again.
   */
  async cleanupOwner(context: LocalIpcContext): Promise<void> {
    const owner = this.owners.get(ownerKey(context));
    if (!owner) return;
    owner.invalidated = true;
    const sessions: LocalTerminalSession[] = [];
    for (const intent of owner.intents.values()) {
      if (intent === CANCELLED) continue;
      intent.cancel('LOCAL_OPERATION_CANCELED');
      if (intent.session) sessions.push(intent.session);
    }
    await allClosed(sessions.map((session) => session.close(false, true)));
    for (const [id, entry] of this.sessions) if (entry.owner === owner) this.sessions.delete(id);
    this.owners.delete(ownerKey(context));
  }

  /** The program ends: no call is answered any more, and no terminal is left. */
  async shutdown(): Promise<void> {
    this.shuttingDown = true;
    await allClosed([...this.owners.values()].map(({ context }) => this.cleanupOwner(context)));
  }

  private async launch(
    owner: Owner,
    intent: StartIntent,
    params: LocalTerminalStartParams,
    fromHostDirectory: boolean,
  ): Promise<void> {
    const { profiles, prepare = prepareLocalTerminalLaunch } = this.dependencies;
    const { signal } = intent;
    try {
      const lease = await profiles.captureForSession(params.profileId, signal);
      intent.lease = lease;
      signal.throwIfAborted();
      // A folder of this machine means nothing inside a distribution.
      if (fromHostDirectory && lease.profile.shell === 'wsl') throw new LocalError('LOCAL_PATH_INVALID');
      intent.stage = 'launch-prepare';
      const launch = await prepare(lease.profile, params.workingDirectory, signal);
      signal.throwIfAborted();
      const session = new LocalTerminalSession(
        owner.signal,
        params,
        lease,
        launch,
        this.dependencies,
        intent.cancelDeadline,
      );
      this.sessions.set(session.id, { owner, intent, session });
      intent.accept(session);
      await session.open(signal);
    } catch (error) {
      intent.fail(error);
    }
  }

  /** A request that hasn't come yet is remembered as cancelled, and never starts anything. */
  private findOrRefuse(owner: Owner, requestId: string): StartIntent | null {
    const intent = owner.intents.get(requestId);
    if (!intent) {
      requireRoom(owner);
      owner.intents.set(requestId, CANCELLED);
    }
    return intent === CANCELLED ? null : (intent ?? null);
  }

  /** Every call of the page comes through here ahead of all else. */
  private owner(context: LocalIpcContext): Owner {
    const signal = this.dependencies.callerSignal(context);
    const key = ownerKey(context);
    const present = this.owners.get(key);
    if (this.shuttingDown || present?.invalidated) throw new LocalError('LOCAL_CALLER_FORBIDDEN');
    if (present) return present;
    const owner: Owner = { context: { ...context }, signal, intents: new Map(), invalidated: false };
    this.owners.set(key, owner);
    return owner;
  }

  private find(context: LocalIpcContext, sessionId: unknown): Entry {
    const owner = this.owner(context);
    const entry = this.sessions.get(requireUuid(sessionId));
    if (!entry) throw new LocalError('LOCAL_SESSION_NOT_FOUND');
    if (entry.owner !== owner) throw new LocalError('LOCAL_CALLER_FORBIDDEN');
    return entry;
  }
}

export const localTerminalSessions = lazy(() => {
  const sessions = new LocalTerminalSessions({
    profiles: localTerminalProfiles(),
    callerSignal,
    emit: (event) => sendToPage('local_terminal', event),
  });
  onLocalIpcInvalidated((ended) => sessions.cleanupOwner(ended));
  onQuit('local terminals', () => sessions.shutdown());
  return sessions;
});

function requireRoom({ intents }: Owner): void {
  if (intents.size >= INTENT_LIMIT) throw new LocalError('LOCAL_REQUEST_INVALID');
}

const ownerKey = ({ webContentsId, rendererGenerationId }: LocalIpcContext) =>
  `${webContentsId}:${rendererGenerationId}`;

async function allClosed(closes: Promise<void>[]): Promise<void> {
  const results = await Promise.allSettled(closes);
  if (results.some(({ status }) => status === 'rejected')) throw new LocalError('LOCAL_OPERATION_TIMEOUT');
}
