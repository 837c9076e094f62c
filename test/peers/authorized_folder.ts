/** A folder that the person has authorised for the agent, anew for each test. */
import { mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach } from 'vitest';
import { LocalAgentWorkspaces } from '../../src/class/agent/machine/retired_workspace/workspaces';
import { requireHandle } from '../../src/common/common';
import { type Handles, openHandles } from './handles';

class AuthorizedFolder {
  folder = '';
  /** Calls name the folder by this id. */
  id = '';
  /**
   * It runs on over all tests that share this object, since `open` does not reset it: `call-0`,
   * `call-1` and so on.
   */
  private calls = 0;
  private keeper: LocalAgentWorkspaces | null = null;

  /**
   * Made on first use, because this object exists before `beforeEach` has opened the handles.
   */
  get workspaces(): LocalAgentWorkspaces {
    this.keeper ??= new LocalAgentWorkspaces(requireHandle('deviceStore'));
    return this.keeper;
  }

  async open(): Promise<void> {
    // The last test's keeper was made with a device store whose handles are closed by now.
    this.keeper = null;
    this.folder = realpathSync(mkdtempSync(join(tmpdir(), 'kv-workspace-')));
    writeFileSync(this.at('notes'), 'old');
    this.workspaces.setEnabled({ enabled: true });
    await this.authorize();
  }

  /**
   * `id` follows the folder authorised last, and is empty if no workspace came back; `at`, `names`
   * and `text` stay with `folder`.
   */
  async authorize(folder = this.folder): Promise<string> {
    const revision = this.workspaces.selectionRevision();
    const { workspace } = await this.workspaces.authorize(folder, revision, () => {});
    this.id = workspace?.resourceRef.connectionId ?? '';
    return this.id;
  }

  readonly at = (...names: string[]) => join(this.folder, ...names);
  readonly names = () => readdirSync(this.folder).sort();
  readonly text = (name: string) => readFileSync(this.at(name), 'utf8');
  /** There was none like it before. */
  readonly call = () => ({ runId: 'run', toolCallId: `call-${this.calls++}` });
}

/**
 * Call it where hooks can be registered. All tests get the same object, so read `folder` and `id`
 * within a test.
 */
export function authorizedFolder(): AuthorizedFolder {
  let handles: Handles;
  const peer = new AuthorizedFolder();
  beforeEach(async () => {
    // Must come before `open`, which asks for the device store.
    handles = openHandles();
    await peer.open();
  });
  afterEach(() => {
    handles.close();
    rmSync(peer.folder, { recursive: true });
  });
  return peer;
}
