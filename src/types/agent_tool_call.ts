/**
 * "unknown" means that the call had begun, and nobody can say how it ended. Such a call is never tried again.
 */
export type AgentToolCallStatus =
  | 'pending'
  | 'waiting_approval'
  | 'running'
  | 'completed'
  | 'failed'
  | 'denied'
  | 'cancelled'
  | 'unknown'
  | 'timed_out';

export type AgentApprovalStatus = 'pending' | 'approved' | 'denied';

export type AgentGrantStatus = 'active' | 'expired' | 'revoked';
