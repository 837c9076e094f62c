/*
 * Checks the record of the one authorised folder: what is stored, when an id stops being valid,
 * and what a change does to work and choices already begun. The tests start from the folder that
 * `peer` has authorised, and act both through its `workspaces` and on the stored document itself.
 * Several build a second `LocalAgentWorkspaces` over the same store, to see what a later start
 * would read.
 */
import { mkdirSync, renameSync, symlinkSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { authorizedFolder } from '../../../../../test/peers/authorized_folder';
import { requireHandle } from '../../../../common/common';
import { currentLocalAgentWorkspaces, LocalAgentWorkspaces } from './workspaces';

const peer = authorizedFolder();
const KEY = 'localAgentV1';
const stored = () => requireHandle('deviceStore').get(KEY);
const revoked = 'LOCAL_AGENT_RESOURCE_REVOKED';

test('a new device has no folder, and says so from then on', () => {
  // Without a stored record, the first read has to write the default one, which `stored` then
  // finds.
  requireHandle('deviceStore').delete(KEY);
  const workspaces = currentLocalAgentWorkspaces();
  expect(workspaces.getState()).toEqual({ enabled: false, workspace: null });
  expect(stored()).toEqual({ schemaVersion: 1, enabled: false, root: null });
  expect(() => workspaces.selectionRevision()).toThrow('LOCAL_AGENT_DISABLED');
  expect(currentLocalAgentWorkspaces()).toBe(workspaces);
});

test('a folder is kept by its real path, under an id that is never used again', async () => {
  const { workspaces, at, folder, id: first } = peer;
  mkdirSync(at('real'));
  symlinkSync(at('real'), at('link'));
  const second = await peer.authorize(at('link'));
  // A new instance knows nothing but the store, so this shows that the resolved path was saved and
  // not the link.
  expect(new LocalAgentWorkspaces(requireHandle('deviceStore')).requireRoot(second).path).toBe(at('real'));
  const third = await peer.authorize(at('real'));
  expect(new Set([first, second, third]).size).toBe(3);
  // Each authorisation replaces the one before, so the first two ids are dead. The third is valid,
  // but ids are compared exactly: capitals or a space at the end make it a different one.
  for (const id of [first, second, third.toUpperCase(), `${third} `, 'saved-host'])
    expect(() => workspaces.requireRoot(id)).toThrow(revoked);
  await expect(peer.authorize(at('notes'))).rejects.toThrow('LOCAL_FILE_UNSUPPORTED');
  await expect(peer.authorize(at('nothing'))).rejects.toThrow('ENOENT');

  const root = workspaces.requireRoot(third);
  // The old folder is moved and not removed, so its inode number stays taken and the new folder at
  // the same path must get another.
  renameSync(at('real'), at('elsewhere'));
  mkdirSync(at('real'));
  const info = await workspaces.look(at('real'), new AbortController().signal);
  expect(() => workspaces.assertIdentity(root, info)).toThrow('LOCAL_FILE_CHANGED');
  expect(folder).not.toBe(root.path);
});

test('whatever takes the folder away ends what goes on in it, and a choice that it overtakes', async () => {
  const { workspaces, folder } = peer;
  const before = workspaces.selectionRevision();
  // It is switched on already, so nothing is committed and the folder stays. A real change would
  // have removed it.
  expect(workspaces.setEnabled({ enabled: true }).workspace?.path).toBe(folder);
  const signal = workspaces.signal(peer.id);
  expect(workspaces.revokeWorkspace()).toEqual({ enabled: true, workspace: null });
  expect(signal.aborted).toBe(true);
  // The revocation has raised the revision, so the number read before it no longer fits.
  await expect(workspaces.authorize(folder, before, () => {})).rejects.toThrow(revoked);
  expect(() => workspaces.requireRoot(peer.id)).toThrow('LOCAL_AGENT_WORKSPACE_REQUIRED');

  const gone = () => {
    throw new Error('the page has gone');
  };
  // The revision is up to date here, so the refusal can come only from the callback, which runs
  // after the folder was looked at and before anything is saved.
  await expect(workspaces.authorize(folder, workspaces.selectionRevision(), gone)).rejects.toThrow('gone');
  await peer.authorize();
  workspaces.setEnabled({ enabled: false });
  expect(workspaces.setEnabled({ enabled: true }).workspace).toBeNull();
  for (const input of [{ enabled: 'yes' }, { enabled: false, force: true }, null])
    expect(() => workspaces.setEnabled(input)).toThrow('LOCAL_REQUEST_INVALID');
});

test('what the disk refuses has not happened', () => {
  const { workspaces } = peer;
  const signal = workspaces.signal(peer.id);
  vi.spyOn(requireHandle('deviceStore'), 'set').mockImplementationOnce(() => {
    throw new Error('ENOSPC');
  });
  // The state is written before the revision and the signal change. When the write fails, running
  // work goes on and the folder stays authorised.
  expect(() => workspaces.revokeWorkspace()).toThrow('LOCAL_AGENT_STATE_INVALID');
  expect(signal.aborted).toBe(false);
  expect(workspaces.requireRoot(peer.id).path).toBe(peer.folder);
});

test.each<[what: string, damage: (root: Record<string, unknown>) => object]>([
  ['a folder though it is switched off', (root) => ({ enabled: false, root })],
  ['an unknown member', (root) => ({ root, more: 1 })],
  ['an id in capitals', (root) => ({ root: { ...root, resourceRef: capitals(root.resourceRef) } })],
  ['no number of the disk', (root) => ({ root: { ...root, device: '-1' } })],
  ['another spelling of the path', (root) => ({ root: { ...root, path: `${root.path}/` } })],
])('a record with %s is refused and left as it is', (_, damage) => {
  const store = requireHandle('deviceStore');
  const { root, ...state } = stored() as { root: Record<string, unknown> };
  const damaged = { ...state, ...damage(root) };
  store.set(KEY, damaged);
  const workspaces = new LocalAgentWorkspaces(store);
  // Switching off reads the record first too, so it fails before it could write over the damaged
  // one.
  for (const ask of [() => workspaces.getState(), () => workspaces.setEnabled({ enabled: false })])
    expect(ask).toThrow('LOCAL_AGENT_STATE_INVALID');
  expect(stored()).toEqual(damaged);
});

/**
 * Raises the whole id and then restores its prefix, so that `local:ab` becomes `local:AB` and the
 * capitals in the UUID are the one thing wrong.
 */
const capitals = (ref: unknown) => ({
  kind: 'terminal',
  connectionId: (ref as { connectionId: string }).connectionId.toUpperCase().replace('LOCAL:', 'local:'),
});
