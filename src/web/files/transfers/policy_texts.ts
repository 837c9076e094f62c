import type { LocalTransferConflictPolicy } from '../../../types/local_transfer';
import type { TextPath } from '../../locales/paths';

/** What happens to a file whose name is taken. */
export const POLICY_TEXTS = {
  ask: 'word.askEachTime',
  overwrite: 'word.replace',
  skip: 'word.skip',
  'keep-both': 'localWorkspace.transfer.policies.keepBoth',
} as const satisfies Record<LocalTransferConflictPolicy, TextPath>;
