/** A folder of its own for each test, and calls of the agent's file tools in it. */
import { mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach } from 'vitest';
import type { LocalNativeCallContext } from '../../src/class/agent/machine/calls/call_context';
import {
  type NativeFileToolName,
  prepareNativeFileOperation,
} from '../../src/class/agent/machine/files/operation';
import { AgentFileChangeStore } from '../../src/class/agent/records/file_changes';
import { sha256 } from '../../src/common/digest';
import { type Handles, openHandles } from './handles';

const id = (digit: number) => `00000000-0000-4000-8000-00000000000${digit}`;
const target = { kind: 'local', deviceId: id(1), environmentId: id(2) } as const;
/**
 * One store for all tests that share this module, while the folder changes with each test.
 */
const store = new AgentFileChangeStore();

/**
 * Call it where hooks can be registered, such as at the top of a test file or in a `describe`, not
 * inside a test. The folder exists only while a test runs.
 */
export function nativeFiles() {
  let handles: Handles;
  let folder = '';
  // It isn't set back between tests, because the store outlives them and would otherwise meet
  // `call-0` again.
  let calls = 0;
  // Reads `folder` at the time of the call, so it follows the present test's folder even though it
  // is handed out before there is one.
  const at = (...names: string[]) => join(folder, ...names);
  beforeEach(() => {
    handles = openHandles();
    // The temporary folder can itself lie behind a symbolic link; the resolved path is what a tool
    // that resolves paths would arrive at.
    folder = realpathSync(mkdtempSync(join(tmpdir(), 'kv-agent-files-')));
    writeFileSync(at('notes'), 'old');
  });
  afterEach(() => {
    handles.close();
    rmSync(folder, { recursive: true });
  });

  /** The context of a call that the store hasn't seen yet. */
  function context(
    fields: Partial<LocalNativeCallContext> = {},
    session: object = {},
  ): LocalNativeCallContext {
    const snapshot = {
      ...{ target, initialCwd: folder, pathStyle: 'posix', environmentKind: 'native' },
      ...{ authorizationEpoch: 1, environmentRevision: 1, ...session },
    };
    // Only some of the fields are filled in, hence the cast; a test that needs more passes them in
    // `fields`.
    return {
      ...{ runId: 'run', operationId: `call-${calls++}`, snapshot, assertCurrent() {} },
      ...{ environment: { environmentKind: 'native' }, signal: new AbortController().signal, ...fields },
    } as unknown as LocalNativeCallContext;
  }
  const prepare = (tool: NativeFileToolName, request: object, call = context()) =>
    prepareNativeFileOperation(call, tool, request, { store });

  return {
    ...{ target, store, at, context, prepare },
    // Sorted, since the order of a directory listing isn't guaranteed.
    names: () => readdirSync(folder).sort(),
    text: (name: string) => readFileSync(at(name), 'utf8'),
    // Both steps get the same call, so aborting its signal reaches the preparation and the
    // execution alike.
    async carryOut(tool: NativeFileToolName, request: object, call = context()) {
      return (await prepare(tool, request, call)).execute(call.signal);
    },
  };
}

/** What a model asks for that has read the old text. */
export const writeOf = (content: string, old: string | Buffer = 'old') => ({
  path: 'notes',
  content,
  expectedSha256: sha256(old),
});

export const failedWith = (error: string, status = 'failed') => ({ ok: false, error, data: { status } });
