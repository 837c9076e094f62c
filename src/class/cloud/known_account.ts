/**
 * Recognizes an account by its changes in the cloud. Phone numbers and mail addresses change, and some
 * accounts have neither. But the last change that this installation has seen in an account's cloud has the
 * same number in no other cloud.
 */
import { newId, requireHandle } from '../../common/common';
import { type CloudChange, digestOf } from './change';
import { type KnownChange, knownChanges, SyncHistory } from './history';
import { CloudCode, type CloudReply, refusalOf } from './request';

/** Asks the cloud of the account that is about to be recognized. */
type Ask = <T>(path: string, body: object) => Promise<CloudReply<T>>;

/** Throws when the cloud can't be asked, because one account's records must never go to another one. */
export async function recognize(name: string | undefined, ask: Ask): Promise<string> {
  const history = new SyncHistory(requireHandle('store'));
  const known = name && history.accountOf(name);
  if (known) return known;
  // Two accounts may have the same changes, if one has taken over all records of the other. The last one to
  // be signed in is likelier, so it is asked about first.
  const last = ({ account }: KnownChange) => Number(account === history.owner);
  for (const change of knownChanges().toSorted((one, other) => last(other) - last(one)))
    if (await hasChange(change, ask)) return change.account;
  return name ?? newId();
}

export async function hasChange({ position, digest }: KnownChange, ask: Ask): Promise<boolean> {
  const reply = await ask<{ items: CloudChange[] | null }>('/cloud/sync/pull', { lastSeq: position - 1 });
  if (reply.code !== CloudCode.success) throw refusalOf(reply);
  const change = reply.data.items?.find(({ ServerSeq }) => ServerSeq === position);
  return change !== undefined && digestOf(change) === digest;
}
