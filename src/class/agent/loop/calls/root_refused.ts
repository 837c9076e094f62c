/**
 * Remembers the servers on which a run can't be root. There the person isn't asked for a yes that can't help.
 */
import { agentResourceRefKey } from '../../policy/resource_refs';
import { NoRoot } from '../../resources/no_root';
import type { ActiveRun } from '../active_run';
import type { PreparedCall } from './prepared_call';

type Target = Pick<PreparedCall, 'targetRef'>;

export function noteNoRoot({ checkpoint }: ActiveRun, { targetRef }: Target): void {
  if (!targetRef) return;
  checkpoint.withoutRoot = [...new Set(checkpoint.withoutRoot).add(agentResourceRefKey(targetRef))];
}

export function refuseRoot({ checkpoint }: ActiveRun, { targetRef, arguments: args }: PreparedCall): void {
  if (args.asRoot !== true || !targetRef) return;
  if (checkpoint.withoutRoot?.includes(agentResourceRefKey(targetRef))) throw new NoRoot();
}
