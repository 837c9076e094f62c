/**
 * "unknown" and "rollback_unknown" mean that the change or its undoing had begun, and nobody can say how it
 * ended.
 */
export type AgentFileChangeStatus =
  | 'preparing'
  | 'applied'
  | 'unknown'
  | 'failed'
  | 'rolled_back_validation_failed'
  | 'rollback_failed'
  | 'rollback_unknown'
  | 'rolled_back';
