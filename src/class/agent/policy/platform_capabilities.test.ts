import { expect, test } from 'vitest';
import {
  normalizeCheckpointPlatformCapabilities,
  parseAgentPlatformCapabilities,
  parseStoredAgentPlatformCapabilities,
} from './platform_capabilities';

const SEARCH = 'knowledge.web.search';
const FETCH = 'knowledge.web.fetch';

test('a run asks for known capabilities, each once, in the order of the person', () => {
  expect(parseAgentPlatformCapabilities(undefined)).toEqual([]);
  expect(parseAgentPlatformCapabilities([FETCH, SEARCH])).toEqual([FETCH, SEARCH]);
  expect(() => parseAgentPlatformCapabilities(null)).toThrow('platformCapabilities必须是数组');
  expect(() => parseAgentPlatformCapabilities(['web'])).toThrow('platformCapabilities[0]无效');
  expect(() => parseAgentPlatformCapabilities([FETCH, FETCH])).toThrow('platformCapabilities包含重复能力');
});

test('a damaged row allows nothing and fails', () => {
  expect([null, '', ' ', '[]'].map(parseStoredAgentPlatformCapabilities)).toEqual([[], [], [], []]);
  for (const stored of ['{', '["web"]', 'null'])
    expect(() => parseStoredAgentPlatformCapabilities(stored)).toThrow('Agent Run 平台能力数据损坏');
});

test('a checkpoint that allows something else than its run is refused', () => {
  expect(normalizeCheckpointPlatformCapabilities(undefined, [])).toEqual([]);
  expect(normalizeCheckpointPlatformCapabilities([SEARCH], [SEARCH])).toEqual([SEARCH]);
  expect(() => normalizeCheckpointPlatformCapabilities(undefined, [SEARCH])).toThrow('checkpoint is missing');
  expect(() => normalizeCheckpointPlatformCapabilities([SEARCH, FETCH], [FETCH, SEARCH])).toThrow(
    'do not match',
  );
  expect(() => normalizeCheckpointPlatformCapabilities([SEARCH], [])).toThrow('do not match');
});
