import { SavedProxy } from '../../entity/proxy';
import type { Transaction } from '../database/open';
import { findRow } from '../database/rows';

export function readProxy(tx: Transaction, id: string): typeof SavedProxy.$inferSelect {
  const proxy = findRow(tx, SavedProxy, id);
  if (!proxy) throw new Error('代理不存在');
  return proxy;
}
