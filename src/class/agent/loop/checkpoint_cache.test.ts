/*
 * Checks how long the cache keeps a checkpoint and what it turns away, with abort controllers
 * standing in for the sessions of runs. The helper hands out the cache together with its sessions,
 * so a test can end one and see what the cache still returns.
 */
import { expect, test } from 'vitest';
import type { AgentCheckpoint } from '../../../types/agent_checkpoint';
import { LocalAgentCheckpointCache } from './checkpoint_cache';

const checkpoint = (content: string, kind: 'local' | 'terminal' = 'local'): AgentCheckpoint => ({
  version: 1,
  messages: [{ role: 'user', content }],
  iterations: 1,
  boundTargets: [
    kind === 'local'
      ? { kind, deviceId: 'device', environmentId: 'environment' }
      : { kind, connectionId: 'local:1' },
  ],
  boundResources: [],
  platformCapabilities: [],
});

function cacheWithSessions() {
  const sessions = new Map<string, AbortController>();
  const cache = new LocalAgentCheckpointCache((_target, runId) => {
    // A run gets the same controller each time, so a session that was ended stays ended for a
    // later `set`.
    const session = sessions.get(runId) ?? new AbortController();
    sessions.set(runId, session);
    return session.signal;
  });
  return { cache, sessions };
}

test('a checkpoint is kept as it was, until the session of its run ends', () => {
  const { cache, sessions } = cacheWithSessions();
  const saved = checkpoint('body');
  cache.set('run', saved);
  // Neither the object that was saved nor one that was returned shares anything with the entry,
  // which is JSON text.
  saved.messages.length = 0;
  cache.get('run')?.messages.pop();
  expect(cache.get('run')).toEqual(checkpoint('body'));
  sessions.get('run')?.abort();
  expect(cache.get('run')).toBeUndefined();
  // The abort event has already fired and won't come again, so `set` itself has to look at
  // `aborted`.
  cache.set('run', checkpoint('late'));
  expect(cache.get('run')).toBeUndefined();
});

test('only runs on this machine are kept, the latest 16, and none above 5 MB', () => {
  const { cache, sessions } = cacheWithSessions();
  cache.set('remote', checkpoint('body', 'terminal'));
  // Without a local target, `set` returns before it asks for a session.
  expect(sessions.size).toBe(0);
  // The limit counts bytes: 2,000,000 characters of three bytes each are 6,000,000, above
  // 5,242,880.
  cache.set('large', checkpoint('三'.repeat(2_000_000)));
  expect(cache.get('large')).toBeUndefined();
  for (let run = 0; run < 16; run++) cache.set(`${run}`, checkpoint('body'));
  // Saving again moves `0` to the end of the order, so `16` pushes out `1`.
  cache.set('0', checkpoint('again'));
  cache.set('16', checkpoint('body'));
  expect(cache.get('0')).toEqual(checkpoint('again'));
  expect(cache.get('1')).toBeUndefined();
  expect(cache.get('2')).toBeDefined();
});
