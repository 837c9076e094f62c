import { expect, test } from 'vitest';
import { ServerFiles } from '../../../../../test/peers/agent_files';
import { openHandles } from '../../../../../test/peers/handles';
import { parseSystemSnapshotMetrics, systemSnapshotTool } from './system_snapshot';

test('a snapshot tells the figures, also where no list of processes is to be had', async () => {
  const handles = openHandles();
  const server = await ServerFiles.start();
  server.replaceCommand('ps', 'echo "ps: unrecognized option" >&2; exit 1');
  expect(await server.call(systemSnapshotTool, {})).toMatchObject({
    ok: false,
    error: 'ps: unrecognized option\n',
    data: { metrics: { cpu_count: expect.any(Number) } },
  });
  await server.stop();
  handles.close();
});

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
