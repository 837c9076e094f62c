/**
 * The agent's work in one folder that the person has authorised, as earlier versions of the program did it.
 * Nothing in the program calls this code any more: today's runs work in the environments of this machine.
 */

import { randomUUID } from 'node:crypto';
import type { BigIntStats } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { anySignal } from '../../../../common/any_signal';
import { systemPath } from '../../../../common/byte_names';
import { common } from '../../../../common/common';
import { untilAborted } from '../../../../common/until_aborted';
import { asUuid, requireLocalPlatform, requireLocalRecord } from '../../../../local/checks';
import { withDeadline } from '../../../../local/deadline';
import { isLocalFilePathWithin, localFilePathKey, normalizeLocalFilePath } from '../../../../local/path';
import { realPathOf } from '../../../../local/real_path';
import { hasExactKeys } from '../../../../rules/records';
import type { AgentRemoteResourceRef } from '../../../../types/agent_resource';
import type { LocalDirectoryIdentity } from '../../../../types/local_pinned_directory';
import type { LocalPlatform } from '../../../../types/local_profile';
import { type DeviceDocument, DeviceRecord } from '../../../local_file/device_document';
import { LocalFileSearchPlatform } from '../../../local_file/pinned_directory';
import { LocalAgentError, type LocalAgentErrorCode, orRefuse } from './errors';

const KEY = 'localAgentV1';
/** Time limit for looking at a folder, whose drive may no longer answer. */
const LOOK_MS = 20_000;

export interface LocalAgentWorkspaceRoot {
  /** The folder's real path, with all links resolved. */
  path: string;
  /** New with every authorisation. Calls name the folder by its `connectionId`. */
  resourceRef: AgentRemoteResourceRef;
  /** Device and inode number of the folder, as decimal texts: these keep 64 bits exact. */
  device: string;
  inode: string;
}

interface State {
  enabled: boolean;
  root: LocalAgentWorkspaceRoot | null;
}

export interface LocalAgentWorkspaceState {
  enabled: boolean;
  workspace: Pick<LocalAgentWorkspaceRoot, 'path' | 'resourceRef'> | null;
}

/** The one folder of this device that may be worked in, and whether it may still be. */
export class LocalAgentWorkspaces {
  private readonly record: DeviceRecord<State>;
  private revision = 0;
  /** Aborted at each change of the state, which ends all work that was begun before. */
  private generation = new AbortController();

  constructor(
    store: DeviceDocument,
    readonly platform: LocalPlatform = requireLocalPlatform(process.platform),
  ) {
    const parse = (stored: unknown) => parseState(stored, platform);
    this.record = new DeviceRecord(store, KEY, parse, { enabled: false, root: null });
  }

  getState(): LocalAgentWorkspaceState {
    const { enabled, root } = this.load();
    return { enabled, workspace: root && { path: root.path, resourceRef: root.resourceRef } };
  }

  /** Switching on or off also removes the authorised folder. */
  setEnabled(input: unknown): LocalAgentWorkspaceState {
    if (!hasExactKeys(input, ['enabled']) || typeof input.enabled !== 'boolean')
      throw new LocalAgentError('LOCAL_REQUEST_INVALID');
    const { enabled } = input;
    if (this.load().enabled !== enabled) this.commit({ enabled, root: null });
    return this.getState();
  }

  /**
   * Read this before the person is asked for a folder: `authorize` refuses a choice when something has
   * changed meanwhile.
   */
  selectionRevision(): number {
    if (!this.load().enabled) throw new LocalAgentError('LOCAL_AGENT_DISABLED');
    return this.revision;
  }

  /** `assertCurrent` throws when whoever has asked for the folder is gone. */
  async authorize(
    selected: string,
    revision: number,
    assertCurrent: () => void,
  ): Promise<LocalAgentWorkspaceState> {
    const { signal } = new AbortController();
    const { path, info } = await withDeadline(signal, LOOK_MS, async (until) => {
      const path = await realPathOf(normalizeLocalFilePath(selected, this.platform));
      return { path, info: await this.look(path, until) };
    });
    // On Windows, a folder whose volume has the number 0 couldn't be told from one on another volume.
    const isKnown = this.platform !== 'win32' || info.dev !== 0n;
    if (!info.isDirectory() || !isKnown) throw new LocalAgentError('LOCAL_FILE_UNSUPPORTED');
    assertCurrent();
    if (!this.load().enabled || this.revision !== revision) throw revoked();
    this.commit({
      enabled: true,
      root: {
        path,
        resourceRef: { kind: 'terminal', connectionId: `local:${randomUUID()}` },
        device: String(info.dev),
        inode: String(info.ino),
      },
    });
    return this.getState();
  }

  revokeWorkspace(): LocalAgentWorkspaceState {
    this.commit({ ...this.load(), root: null });
    return this.getState();
  }

  requireRoot(connectionId: string): LocalAgentWorkspaceRoot {
    const { enabled, root } = this.load();
    if (!enabled) throw new LocalAgentError('LOCAL_AGENT_DISABLED');
    if (!root) throw new LocalAgentError('LOCAL_AGENT_WORKSPACE_REQUIRED');
    if (root.resourceRef.connectionId !== connectionId) throw revoked();
    if (this.platform === 'win32' && BigInt(root.device) === 0n) throw changed();
    return root;
  }

  assertIdentity(root: LocalAgentWorkspaceRoot, info: Pick<LocalDirectoryIdentity, 'dev' | 'ino'>): void {
    const { device, inode } = this.requireRoot(root.resourceRef.connectionId);
    if (String(info.dev) !== device || String(info.ino) !== inode) throw changed();
  }

  signal(connectionId: string): AbortSignal {
    this.requireRoot(connectionId);
    return this.generation.signal;
  }

  /** The work's signal fires when the caller cancels, after the time, and once the folder may no longer be used. */
  async whileAuthorized<T>(
    connectionId: string,
    caller: AbortSignal,
    milliseconds: number,
    work: (signal: AbortSignal) => Promise<T>,
  ): Promise<T> {
    const limit = new AbortController();
    using signal = anySignal(caller, this.signal(connectionId), limit.signal);
    const end = () => limit.abort(new LocalAgentError('LOCAL_OPERATION_TIMEOUT'));
    const timer = setTimeout(end, milliseconds).unref();
    try {
      return await work(signal);
    } finally {
      clearTimeout(timer);
    }
  }

  /** Fails when another folder has taken the root's place. */
  async lookAtRoot(root: LocalAgentWorkspaceRoot, signal: AbortSignal): Promise<BigIntStats> {
    const info = await this.look(root.path, signal);
    this.assertIdentity(root, info);
    return info;
  }

  /**
   * Describes what is at a path. On Windows a path doesn't tell its volume, so the folder is held for a
   * moment.
   */
  async look(path: string, signal: AbortSignal): Promise<BigIntStats> {
    const info = await untilAborted(signal, lstat(systemPath(path), { bigint: true }));
    if (this.platform !== 'win32' || !info.isDirectory()) return info;
    const held = new LocalFileSearchPlatform(this.platform, signal);
    try {
      await held.pin(path, info, path, info);
      return Object.assign(info, { dev: held.directoryDevice() });
    } finally {
      await held.close();
    }
  }

  /** Refuses a path that isn't in its normal form, lies outside the folder, or leads through a link. */
  async requireWithin(root: LocalAgentWorkspaceRoot, path: string, signal: AbortSignal): Promise<void> {
    const keyOf = (value: string) => localFilePathKey(value, this.platform);
    const isOwn =
      normalizeLocalFilePath(path, this.platform) === path &&
      isLocalFilePathWithin(root.path, path, this.platform);
    const findRealPath = () => withDeadline(signal, LOOK_MS, () => realPathOf(path));
    if (!isOwn || keyOf(await findRealPath()) !== keyOf(path))
      throw new LocalAgentError('LOCAL_PATH_OUTSIDE_SCOPE');
  }

  private load(): State {
    return orRefuse(INVALID, () => this.record.read());
  }

  /** Saved before it takes effect: a permission that was taken away must not be back after the next start. */
  private commit(state: State): void {
    orRefuse(INVALID, () => this.record.write(state));
    this.revision += 1;
    const { generation } = this;
    this.generation = new AbortController();
    generation.abort(new LocalAgentError('LOCAL_OPERATION_CANCELED'));
  }
}

const INVALID: LocalAgentErrorCode = 'LOCAL_AGENT_STATE_INVALID';

function parseState(stored: unknown, platform: LocalPlatform): State {
  const code = 'LOCAL_STATE_INVALID';
  const { schemaVersion, enabled, root } = requireLocalRecord(
    stored,
    ['schemaVersion', 'enabled', 'root'],
    code,
  );
  if (schemaVersion !== 1 || typeof enabled !== 'boolean') throw new LocalAgentError(code);
  if (root === null) return { enabled, root };
  const { path, resourceRef, device, inode } = requireLocalRecord(
    root,
    ['path', 'resourceRef', 'device', 'inode'],
    code,
  );
  const { kind, connectionId } = requireLocalRecord(resourceRef, ['kind', 'connectionId'], code);
  const isSound =
    enabled &&
    kind === 'terminal' &&
    isWorkspaceId(connectionId) &&
    isNumber(device) &&
    isNumber(inode) &&
    normalizeLocalFilePath(path, platform) === path;
  if (!isSound) throw new LocalAgentError(code);
  return { enabled, root: { path, resourceRef: { kind, connectionId }, device, inode } };
}

const isWorkspaceId = (value: unknown): value is string =>
  typeof value === 'string' && value === `local:${asUuid(value.slice('local:'.length))}`;
const isNumber = (value: unknown): value is string => typeof value === 'string' && /^\d+$/.test(value);

const revoked = () => new LocalAgentError('LOCAL_AGENT_RESOURCE_REVOKED');
const changed = () => new LocalAgentError('LOCAL_FILE_CHANGED');

let current: { store: DeviceDocument; workspaces: LocalAgentWorkspaces } | undefined;

/** The authorised folder of this device, from the device document that is open now. */
export function currentLocalAgentWorkspaces(): LocalAgentWorkspaces {
  const { deviceStore: store } = common;
  if (!store) throw new LocalAgentError(INVALID);
  if (current?.store !== store) current = { store, workspaces: new LocalAgentWorkspaces(store) };
  return current.workspaces;
}
