import { sendToPage } from '../../common/common';
import { lazy } from '../../common/lazy';
import { onQuit } from '../../common/quit';
import { requireUuid } from '../../local/checks';
import { LocalError } from '../../local/local_error';
import { requireFields } from '../../local/requests';
import type { LocalIpcContext } from '../../types/local_ipc_context';
import type { LocalTerminalSnapshot, LocalTerminalStartParams } from '../../types/local_terminal';
import { callerSignal, onLocalIpcInvalidated } from '../page_document/caller';
import { wasShown } from '../page_document/workspace';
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
import {
  type LocalTerminalAgentContext,
  LocalTerminalSession,
  leaveToRetry,
  type SessionDependencies,
} from './session';
import { StartIntent } from './start_intent';

export interface SessionsDependencies extends SessionDependencies {
  /** The signal fires when the page document goes; throws when it has gone already. */
  callerSignal(context: LocalIpcContext): AbortSignal;
  /** Whether the page that has gone had the terminal in one of its panes. */
  wasShown(sessionId: string): boolean;
  profiles: Pick<LocalTerminalProfiles, 'captureForSession'>;
  prepare?: typeof prepareLocalTerminalLaunch;
}

/** The most starts and cancellations that one page document may ask for. Only a broken page reaches this. */
const INTENT_LIMIT = 4096;

/** Stands for a request that was canceled before it arrived. */
const CANCELLED = 'cancelled';

/** One page document, with the terminals that it asked for. */
interface Asker {
  /** Aborted when the document goes. */
  signal: AbortSignal;
  intents: Map<string, StartIntent | typeof CANCELLED>;
}

interface Entry {
  intent: StartIntent;
  session: LocalTerminalSession;
}

/**
 * All local terminals. They belong to the program: when a page goes, they keep running, and the next page
 * shows them again.
 */
export class LocalTerminalSessions {
  private readonly askers = new Map<string, Asker>();
  private readonly sessions = new Map<string, Entry>();
  private shuttingDown = false;

  constructor(private readonly dependencies: SessionsDependencies) {}

  /** If the same request arrives again, it gives the same terminal. */
  start(context: LocalIpcContext, value: unknown, fromHostDirectory = false): Promise<LocalTerminalSnapshot> {
    const params = parseStartParams(value);
    if (fromHostDirectory && params.workingDirectory === null) throw new LocalError('LOCAL_REQUEST_INVALID');
    const asker = this.asker(context);
    const fingerprint = JSON.stringify([params, fromHostDirectory]);
    const present = asker.intents.get(params.requestId);
    if (present === CANCELLED) throw new LocalError('LOCAL_OPERATION_CANCELED');
    if (present && present.fingerprint !== fingerprint) throw new LocalError('LOCAL_REQUEST_CONFLICT');
    if (present) return present.result;
    requireRoom(asker);
    const intent = new StartIntent(fingerprint, asker.signal, this.dependencies.clock ?? defaultClock);
    asker.intents.set(params.requestId, intent);
    void this.launch(intent, params, fromHostDirectory);
    return intent.result;
  }

  /** Sorted in the order in which they were started. Ended terminals are included. */
  listSessions(context: LocalIpcContext): LocalTerminalSnapshot[] {
    this.asker(context);
    return [...this.sessions.values()].map(({ session }) => session.snapshot());
  }

  getSessionContext(context: LocalIpcContext, sessionId: unknown): LocalTerminalSnapshot {
    return this.find(context, sessionId).session.snapshot();
  }

  isBusy(context: LocalIpcContext, sessionId: unknown): Promise<boolean> {
    return this.find(context, sessionId).session.isBusy();
  }

  takesLinesAsText(context: LocalIpcContext, sessionId: unknown): Promise<boolean> {
    return this.find(context, sessionId).session.takesLinesAsText();
  }

  findPrograms(context: LocalIpcContext, sessionId: unknown): Promise<string[]> {
    return this.find(context, sessionId).session.findPrograms();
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
    return this.find(context, sessionId).session.changeDirectory(this.asker(context).signal, path);
  }

  /** Settles when the terminal has ended, or its start was canceled. */
  async disconnect(context: LocalIpcContext, value: unknown): Promise<void> {
    const { target, force, discardOutput } = parseDisconnect(value);
    const intent =
      'sessionId' in target
        ? this.find(context, target.sessionId).intent
        : this.findOrRefuse(this.asker(context), target.requestId);
    if (!intent) return;
    intent.cancel('LOCAL_OPERATION_CANCELED');
    await intent.session?.close(force, false, discardOutput);
  }

  /**
   * Called when the page document has gone. Terminals that it has asked for and not shown yet are never
   * started.
   */
  leave(context: LocalIpcContext): void {
    const key = keyOf(context);
    for (const intent of this.askers.get(key)?.intents.values() ?? [])
      if (intent !== CANCELLED && !intent.session) intent.cancel('LOCAL_OPERATION_CANCELED');
    this.askers.delete(key);
    for (const [id, { session }] of this.sessions) {
      if (this.dependencies.wasShown(id)) session.leave();
      else {
        // The terminal had only just begun, and no page will ever ask for it.
        this.sessions.delete(id);
        session.close(false, true, true).catch(leaveToRetry);
      }
    }
  }

  /** Shows a terminal in another page. Its last output and its state arrive as events. */
  resume(context: LocalIpcContext, sessionId: unknown): LocalTerminalSnapshot {
    return this.find(context, sessionId).session.show();
  }

  /** Called when the program quits. From then on all calls are refused, and all terminals are ended. */
  async shutdown(): Promise<void> {
    this.shuttingDown = true;
    for (const { intents } of this.askers.values())
      for (const intent of intents.values())
        if (intent !== CANCELLED) intent.cancel('LOCAL_OPERATION_CANCELED');
    const closes = [...this.sessions.values()].map(({ session }) => session.close(false, true));
    const results = await Promise.allSettled(closes);
    if (results.some(({ status }) => status === 'rejected')) throw new LocalError('LOCAL_OPERATION_TIMEOUT');
  }

  private async launch(
    intent: StartIntent,
    params: LocalTerminalStartParams,
    fromHostDirectory: boolean,
  ): Promise<void> {
    const { profiles, prepare = prepareLocalTerminalLaunch } = this.dependencies;
    using signal = intent.signal;
    try {
      const lease = await profiles.captureForSession(params.profileId, signal);
      intent.lease = lease;
      signal.throwIfAborted();
      // A folder of this machine has no meaning inside a distribution.
      if (fromHostDirectory && lease.profile.shell === 'wsl') throw new LocalError('LOCAL_PATH_INVALID');
      intent.stage = 'launch-prepare';
      const launch = await prepare(lease.profile, params.workingDirectory, signal);
      signal.throwIfAborted();
      const session = new LocalTerminalSession(
        params,
        lease,
        launch,
        this.dependencies,
        intent.cancelDeadline,
      );
      this.sessions.set(session.id, { intent, session });
      intent.accept(session);
      await session.open(signal);
    } catch (error) {
      intent.fail(error);
    }
  }

  /** Finds a request. One that hasn't arrived yet is noted as canceled, so that it never starts anything. */
  private findOrRefuse(asker: Asker, requestId: string): StartIntent | null {
    const intent = asker.intents.get(requestId);
    if (!intent) {
      requireRoom(asker);
      asker.intents.set(requestId, CANCELLED);
    }
    return intent === CANCELLED ? null : (intent ?? null);
  }

  /** Checks that the page document may call. Every call of the page begins with this. */
  private asker(context: LocalIpcContext): Asker {
    const signal = this.dependencies.callerSignal(context);
    if (this.shuttingDown) throw new LocalError('LOCAL_CALLER_FORBIDDEN');
    const key = keyOf(context);
    const asker = this.askers.get(key) ?? { signal, intents: new Map() };
    this.askers.set(key, asker);
    return asker;
  }

  private find(context: LocalIpcContext, sessionId: unknown): Entry {
    this.asker(context);
    const entry = this.sessions.get(requireUuid(sessionId));
    if (!entry) throw new LocalError('LOCAL_SESSION_NOT_FOUND');
    return entry;
  }
}

export const localTerminalSessions = lazy(() => {
  const sessions = new LocalTerminalSessions({
    profiles: localTerminalProfiles(),
    callerSignal,
    wasShown,
    emit: (event) => sendToPage('local_terminal', event),
  });
  onLocalIpcInvalidated((ended) => sessions.leave(ended));
  onQuit('local terminals', () => sessions.shutdown());
  return sessions;
});

function requireRoom({ intents }: Asker): void {
  if (intents.size >= INTENT_LIMIT) throw new LocalError('LOCAL_REQUEST_INVALID');
}

const keyOf = ({ webContentsId, rendererGenerationId }: LocalIpcContext) =>
  `${webContentsId}:${rendererGenerationId}`;
