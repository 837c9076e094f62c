/*
 * Builds a tree with one connection two groups deep and another beside the outer group, then
 * checks what four queries leave of it.
 */
import { expect, test } from 'vitest';
import type { FtpNode } from '../../../types/saved_ftp';
import { buildFtpTree, filterFtpTree } from './ftp_tree';

test('FTP connections are found by name, host or group, with the groups above them', () => {
  const group = (id: string, name: string, children: FtpNode[]): FtpNode => ({
    ...{ type: 'group', sort: 1, parentId: '' },
    ...{ id, name, children },
  });
  // The cast allows leaving out fields that the tree doesn't read.
  const connection = (id: string, name: string) =>
    ({ type: 'ftp', id, name, host: `${id}.example.org`, port: 0 }) as FtpNode;
  const nodes = buildFtpTree([
    group('1', 'site', [group('2', 'old', [connection('3', 'third')])]),
    connection('4', 'site'),
  ]);
  expect(filterFtpTree(nodes, '  ')).toEqual({ nodes, keys: [] });
  expect(filterFtpTree(nodes, 'old')).toMatchObject({ nodes: [{ id: '1' }], keys: ['1', '2'] });
  // This matches the host `3.example.org` regardless of case; the keys are those of the groups
  // above it.
  expect(filterFtpTree(nodes, '3.EXAMPLE')).toMatchObject({ nodes: [{ id: '1' }], keys: ['1', '2'] });
  expect(filterFtpTree(nodes, 'Site').nodes.map((node) => node.id)).toEqual(['1', '4']);
});
