/*
 * Looks up a terminal by its trimmed id and returns the stored id; a value that isn't a string or
 * matches no row is refused.
 */
import { requireHandle } from '../../../common/common';
import { Refusal } from '../../../common/errors';
import { Terminal } from '../../../entity/terminal';
import { findRow } from '../../database/rows';

/** Gives the id back. */
export function requireSavedHost(id: unknown): string {
  const host = typeof id === 'string' ? findRow(requireHandle('dataSource'), Terminal, id.trim()) : undefined;
  if (!host) throw new Refusal('目标终端不存在');
  return host.id;
}
