/*
 * Reads and changes the recent connections of one scope in the device document. Each method first
 * checks its arguments, then hands the work to the functions of the same purpose in `class/hosts`.
 * The checks run inside `answer`, so that a thrown `Refusal` reaches the caller as a failed
 * result.
 */
import {
  isRecentScope,
  listRecentConnectionIds,
  migrateRecentConnections,
  recordRecentConnection,
  removeRecentConnection,
} from '../class/hosts/recent_connections';
import { requireHandle } from '../common/common';
import { Refusal } from '../common/errors';
import { say } from '../common/say';
import { isRecentTargetId, type RecentScope } from '../rules/recent_connections';
import { answer, ServiceBase } from './base';

/** The saved hosts and sites to which this device connected last. */
export class RecentConnections extends ServiceBase {
  static list(scope: RecentScope) {
    return answer(() => {
      requireScope(scope);
      return { ids: listRecentConnectionIds(requireHandle('deviceStore'), scope) };
    });
  }

  static record(scope: RecentScope, targetId: string) {
    return answer(() => {
      requireTarget(scope, targetId);
      return { changed: recordRecentConnection(requireHandle('deviceStore'), scope, targetId) };
    });
  }

  static remove(scope: RecentScope, targetId: string) {
    return answer(() => {
      requireTarget(scope, targetId);
      return { changed: removeRecentConnection(requireHandle('deviceStore'), scope, targetId) };
    });
  }

  /** Takes over a list that the page stored itself in earlier releases. */
  static migrate(scope: RecentScope, targetIdsNewestFirst: string[]) {
    return answer(() => {
      requireScope(scope);
      // The list is taken whole or not at all: a single invalid id refuses it before anything is
      // stored. An empty list passes, since `every` is true for it.
      if (!Array.isArray(targetIdsNewestFirst) || !targetIdsNewestFirst.every(isRecentTargetId)) {
        throw new Refusal(say('RECENT_MIGRATION_INVALID'));
      }
      return migrateRecentConnections(requireHandle('deviceStore'), scope, targetIdsNewestFirst);
    });
  }
}

function requireScope(scope: unknown): void {
  if (!isRecentScope(scope)) throw new Refusal(say('RECENT_SCOPE_INVALID'));
}

/**
 * Checks the scope first, so if both values are wrong, the caller hears about the scope.
 */
function requireTarget(scope: unknown, targetId: unknown): void {
  requireScope(scope);
  if (!isRecentTargetId(targetId)) throw new Refusal(say('RECENT_ID_INVALID'));
}
