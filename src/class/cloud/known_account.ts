/**
 * Phone numbers and mail addresses come and go, and some accounts have neither. What an account is known by is its cloud:
 * the last change that this installation has seen there stands under the same number in no other one.
 */
import { newId, requireHandle } from '../../common/common';
import { type CloudChange, digestOf } from './change';
import { type KnownChange, knownChanges, SyncHistory } from './history';
import { CloudCode, type CloudReply, refusalOf } from './request';

/** Asks the cloud of the account that is about to be known. */
type Ask = <T>(path: string, body: object) => Promise<CloudReply<T>>;

/** Fails when the cloud can't be asked: whatever belongs to one account must not go to another one. */
export async function recognize(name: string | undefined, ask: Ask): Promise<string> {
  const history = new SyncHistory(requireHandle('store'));
  const known = name && history.accountOf(name);
  if (known) return known;
  // Two may have the same changes, where one has been handed all of the other one's. The last one to be signed in is likelier.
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
