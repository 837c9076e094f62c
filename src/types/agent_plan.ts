export interface AgentPlanStep {
  /** Letters, digits, "_" and "-"; unique within the plan. */
  id: string;
  title: string;
  description: string;
  /** Steps that come earlier in the plan. */
  dependsOn: string[];
  /** The role that does it. */
  agent: string;
}

/** How the model means to go about a task. It guides and is shown as progress, but allows nothing. */
export interface AgentPlan {
  version: 1;
  objective: string;
  steps: AgentPlanStep[];
  /** ISO 8601, UTC. */
  createdAt: string;
}
