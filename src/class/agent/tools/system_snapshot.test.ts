import { expect, test } from 'vitest';
import { parseSystemSnapshotMetrics } from './system_snapshot';

test('the figures of a snapshot are read, and nothing else', () => {
  const text =
    '## metrics\nhostname=web=1\ncpu_count=\nload_1m=0.25\nx=0x10\nKey=1\n=1\nx=17\n\n## uname\na=1\n';
  expect(parseSystemSnapshotMetrics(text)).toEqual({
    hostname: 'web=1',
    cpu_count: '',
    load_1m: 0.25,
    x: 17,
  });
  expect(parseSystemSnapshotMetrics('a=1')).toEqual({ a: 1 });
});
